/*
 * Keeps two kinds of state: positions and the project name, which are committed to the research,
 * and the camera, which goes to a file in the project's directory. `layout` takes both and decides
 * the path: a change of the view alone goes straight to the file, anything else runs inside the
 * room's `mutate`. Both ways of setting the camera pass through `#show`, which accepts only a
 * valid view. `open` has to be called to get the saved view back; until then the default holds.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';
import { createSerialQueue } from '#base/serial-queue';
import type { ResearchRoom } from '#research/research-room';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import type { Camera, Point } from '#view/board';
import { json } from '#yarex4/format';
import type { RepositoryChanges } from '#yarex4/repository';
import { type Arrangement, arrange } from './layout/arrange.ts';

export interface LayoutChange extends Arrangement {
  /** The name that the project gets. */
  readonly project?: string;
  readonly view?: Camera;
}

type Room = Pick<ResearchRoom, 'core' | 'context' | 'canvas' | 'entity' | 'mutate' | 'commit'>;

/** Where the cards lie, which belongs to the research, and where one looks, which stays private. */
export class CanvasLayout {
  /** Goes up with every change, also with one that the record does not show. */
  count = 0;
  view: Camera = { x: 90, y: 70, z: 1 };
  /**
   * True once a valid view came from the file or from a caller; the default alone leaves it false.
   */
  viewSaved = false;
  readonly #room: Room;
  readonly #file: string;
  /**
   * Writes of the view run one after another, so an older one cannot finish last and win.
   */
  readonly #inTurn = createSerialQueue();

  constructor(room: Room) {
    this.#room = room;
    this.#file = join(room.core.directory, '.sylvent/state/view.json');
  }

  /** Takes up the view that was saved last. */
  async open(): Promise<void> {
    const saved = await readFile(this.#file, 'utf8').catch(nothingIfMissing);
    if (saved === null) return;
    try {
      // Text that is no JSON throws. JSON that is no view is ignored, and the default stays.
      this.#show(JSON.parse(saved));
    } catch (cause) {
      throw failure('E_JSON', `保存的画布视图已损坏，可以删除：${this.#file}`, { cause });
    }
  }

  /** What is no view is ignored. */
  saveView(view: unknown): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#show(view)) await writeAtomic(this.#file, json(this.view));
    });
  }

  /** Looking elsewhere makes no commit and waits for none. */
  async layout({ project = '', view, positions = [], release = [] }: LayoutChange): Promise<void> {
    const name = project.trim();
    // A blank project name counts as none, so it does not lead to a mutation.
    if (!name && positions.length + release.length === 0) return this.saveView(view);
    await this.#room.mutate(async () => {
      await this.saveView(view);
      // Worked out inside the mutation, from the state that the commit will build on. A bad
      // position throws here, after the view was saved but before the count goes up.
      const changes = this.#findChanges({ name, positions, release });
      if (changes) await this.#room.commit(changes, { message: '调整研究画布' });
      this.count++;
    });
  }

  async place(id: string, point: unknown): Promise<void> {
    // A bad point is dropped silently here, while `layout` throws for one.
    if (isPoint(point)) await this.layout({ positions: [{ id, x: point.x, y: point.y }] });
  }

  #show(view: unknown): boolean {
    // `Object` turns null and undefined into an empty object, so taking `z` from them does not
    // throw.
    const { z } = Object(view) as Partial<Camera>;
    if (!isPoint(view) || !isNumber(z) || z <= 0) return false;
    this.view = { x: view.x, y: view.y, z };
    this.viewSaved = true;
    return true;
  }

  #findChanges({
    name,
    positions,
    release,
  }: Required<Arrangement> & { name: string }): RepositoryChanges | null {
    const { context, canvas } = this.#room;
    const { manifest, records } = context;
    // One bad position refuses the whole change, since all are checked before anything is
    // arranged.
    for (const position of positions) {
      if (isPoint(position) && this.#room.entity(position.id, ['card', 'material'])) continue;
      throw failure('E_INPUT', '画布节点或坐标无效。');
    }
    // With a new name alone, the canvas is left out of the commit.
    const isMoved = positions.length + release.length > 0;
    const arranged = isMoved ? arrange(canvas, { positions, release, records }) : null;
    // Holds just what differs from the manifest. A first canvas brings its id along as
    // `defaultCanvas`; a name equal to the stored one adds nothing.
    const patch = {
      ...(name && name !== manifest.name && { name }),
      ...(arranged && arranged.id !== manifest.defaultCanvas && { defaultCanvas: arranged.id }),
    };
    const isPatched = Object.keys(patch).length > 0;
    // Null tells `layout` to skip the commit.
    if (!isPatched && !arranged) return null;
    return { ...(isPatched && { manifest: patch }), ...(arranged && { canvases: [arranged] }) };
  }
}

function isPoint(value: unknown): value is Point {
  return isObject(value) && isNumber(value.x) && isNumber(value.y);
}

function isNumber(value: unknown): value is number {
  // Refuses NaN and the infinities, and does not convert text: '3' is no number here.
  return Number.isFinite(value);
}
