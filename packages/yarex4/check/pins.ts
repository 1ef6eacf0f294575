import type { CheckedRepository } from './checked-repository.ts';

/** The names of a repository's pins with the commits that they keep. */
export type Pins = ReadonlyMap<string, string>;

/** Lists the pins of each repository once; not for longer than a check, for others delete pins too. */
export class PinLists {
  readonly #lists = new Map<string, Promise<Pins>>();

  read({ directory, git }: CheckedRepository): Promise<Pins> {
    let pins = this.#lists.get(directory);
    if (!pins) {
      pins = git.pins();
      this.#lists.set(directory, pins);
    }
    return pins;
  }
}
