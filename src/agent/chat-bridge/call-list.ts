import { parseObject } from '#base/parse-object';
import type { CallPiece } from './chat-chunk.ts';
import type { ToolCall } from './response-items.ts';

interface PlacedCall extends ToolCall {
  readonly place: number;
}

/** The tool calls of an answer, put together from their pieces. */
export class CallList {
  readonly #calls: PlacedCall[] = [];

  get isEmpty(): boolean {
    return this.#calls.length === 0;
  }

  /** A piece belongs to the call with its index, or with its position where there is none. */
  take(piece: CallPiece, position: number): void {
    const call = this.#callOf(piece, piece.index ?? position);
    const { name, arguments: input } = piece.function ?? {};
    if (piece.id) call.id = piece.id;
    if (name && name !== call.name) call.name += name; // some repeat it with every piece
    if (input) call.arguments += typeof input === 'string' ? input : JSON.stringify(input);
  }

  inOrder(): readonly ToolCall[] {
    return this.#calls.toSorted((a, b) => a.place - b.place);
  }

  #callOf(piece: CallPiece, place: number): PlacedCall {
    const last = this.#calls.findLast((call) => call.place === place);
    if (last && !startsAnother(piece, last)) return last;
    const call = { place, id: '', name: '', arguments: '' };
    this.#calls.push(call);
    return call;
  }
}

/** Some services give all their calls the same index, or none, and send one after the other. */
function startsAnother({ id, function: piece }: CallPiece, last: ToolCall): boolean {
  const isOther = id ? id !== last.id : last.id === '';
  return isOther && !!piece?.name && parseObject(last.arguments) !== null;
}
