import { isObject } from '#base/is-object';
import { shorten } from '#rules/presentation/shorten';
import type { Activity } from '#rules/presentation/transcript-view';
import { ItemList } from './item-list.ts';

/**
 * Keeps whole what the latest tools printed. Of the finished activities before them the beginning
 * and the end have to do: a turn can print more than the host has memory for, and the logs hold it.
 */
export class ActivityList extends ItemList<Activity> {
  readonly #limit: number;
  /** The finished activities that are whole, the oldest first, and how many characters each has. */
  readonly #whole = new Map<string, number>();
  #characters = 0;

  /** The limit is the number of characters that are kept whole. */
  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override put(activity: Activity): boolean {
    const isNew = super.put(activity);
    if (activity.event === 'item.completed') this.#finish(activity);
    return isNew;
  }

  #finish(finished: Activity): void {
    const added = countCharacters(finished);
    this.#characters += added - (this.#whole.get(finished.id) ?? 0);
    this.#whole.set(finished.id, added);
    for (const [id, characters] of this.#whole) {
      if (this.#characters <= this.#limit) return;
      this.#characters -= characters;
      this.#whole.delete(id);
      const activity = this.find(id);
      if (activity) super.put(shorten(activity, 1000));
    }
  }
}

function countCharacters(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (Array.isArray(value)) return value.reduce((sum, item) => sum + countCharacters(item), 0);
  return isObject(value) ? countCharacters(Object.values(value)) : 0;
}
