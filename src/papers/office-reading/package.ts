import { posix } from 'node:path';
import { type Unzipped, unzipSync } from 'fflate';
import { failure } from '#base/failure';
import { childrenOf, parseXml, type XmlElement } from './xml.ts';

export interface Relation {
  /** The last word of its type: `hyperlink`, `styles` … */
  readonly type: string;
  /** The name of a part, or an address outside. */
  readonly target: string;
}

/** The parts of an Office document, unpacked when they are asked for, and never without limit. */
export class OfficePackage {
  readonly #bytes: Uint8Array;
  /** How much may still be unpacked. */
  #room: number;

  constructor(bytes: Uint8Array, { limit = 2 ** 29 }: { limit?: number } = {}) {
    this.#bytes = bytes;
    this.#room = limit;
  }

  /** Empty for a part that does not exist. */
  readText(name = ''): string {
    return new TextDecoder().decode(this.#unpack((entry) => entry === name)[name]);
  }

  readXml(name: string | undefined): XmlElement | undefined {
    const text = this.readText(name);
    return text ? parseXml(text) : undefined;
  }

  /** What a part names, by the ids that it uses. */
  relationsOf(part: string): Map<string, Relation> {
    const folder = posix.dirname(part);
    const root = this.readXml(posix.join(folder, '_rels', `${posix.basename(part)}.rels`));
    return new Map(
      childrenOf(root).map(({ attributes: { Id = '', Type = '', Target = '', TargetMode } }) => {
        const isPart = TargetMode !== 'External';
        const target = isPart ? posix.resolve('/', folder, Target).slice(1) : Target;
        return [Id, { type: posix.basename(Type), target }];
      }),
    );
  }

  /** The name of the part that a part names with this type of relation. */
  findRelated(part: string, type: string): string | undefined {
    return this.relationsOf(part)
      .values()
      .find((relation) => relation.type === type)?.target;
  }

  listParts(): string[] {
    const names: string[] = [];
    this.#unpack((name) => {
      names.push(name);
      return false;
    });
    return names;
  }

  #unpack(isWanted: (name: string) => boolean): Unzipped {
    let count = 0;
    return unzipSync(this.#bytes, {
      filter: ({ name, originalSize }) => {
        if (++count > 100_000) throw tooLarge();
        if (!isWanted(name)) return false;
        this.#room -= originalSize;
        if (this.#room < 0) throw tooLarge();
        return true;
      },
    });
  }
}

function tooLarge() {
  return failure('L_RESOURCE_LIMIT', 'Office 文档解包后过大，没有读取。');
}
