import type { QuoteState } from '#view/board';
import type { CiteLocator } from '#view/projected-record';
import { rootOf } from '#view/version-handle';
import { filesOf } from './material-files.ts';
import { findCopyOf } from './reading-copy.ts';
import { findOf, type ViewRoom } from './view-room.ts';

/** Whether a version of a material holds a passage; the text of a PDF is that of its reading copy. */
export function quoteState(
  room: ViewRoom,
  version: string,
  { quote, path }: Pick<CiteLocator, 'quote' | 'path'>,
): QuoteState {
  const material = findOf(room, version, 'material');
  const files = material ? filesOf(material) : [];
  const file = files.find((file) => file.path === undefined || file.path === path);
  const isPdf = file?.mediaType === 'application/pdf';
  const hash = isPdf ? findCopyOf(room, rootOf(version), file)?.body.object : file?.hash;
  if (!hash || !quote) return 'unchecked';
  // Kept one by one: a card may quote more files than are held in memory at a time.
  return room.keep(`quote:${hash}:${quote}`, () => room.source.checkQuote(hash, quote));
}
