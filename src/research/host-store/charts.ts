/*
 * Turns the charts of a turn into what its document can hold. Each chart gets a folder under
 * `charts/`; the figure, the script and an uploaded table go there through the shared
 * `DocumentFiles`, which collects the references, and the chart itself keeps only the paths.
 * Folders are chosen against a map built from the turns of the given conversations and extended as
 * new charts claim names, so a chart stored before finds its folder again by id.
 */
import { englishFilename, englishSlug } from '#core/workfiles/slugs';
import { numberedPath } from '#research/records/documents';
import { officeMediaTypes } from '#rules/file-kinds';
import type { FileTarget, JsonObject } from '#yarex4/types';
import type { Conversations } from './conversation-write.ts';
import type { DocumentFiles } from './document-files.ts';

interface ChartSource extends JsonObject {
  readonly kind: string;
  readonly path?: string;
  /** The SHA-256 of an uploaded table. */
  readonly object?: string;
}

/** A chart as the conversation engine has it. */
export interface Chart {
  readonly id: string;
  readonly version?: number;
  readonly spec: { readonly title?: string; readonly slug?: string };
  readonly figure?: unknown;
  readonly script?: string;
  readonly source?: ChartSource;
}

/** A chart as its turn holds it: what draws it lies in a folder that people find, too. */
export interface StoredChart extends Omit<Chart, 'figure' | 'script'> {
  readonly figureFile?: FileTarget;
  readonly scriptFile?: FileTarget;
}

export async function keepCharts(
  charts: readonly Chart[],
  { files, conversations }: { files: DocumentFiles; conversations: Conversations },
): Promise<StoredChart[]> {
  if (charts.length === 0) return [];
  const owners = findOwners(conversations);
  const stored: StoredChart[] = [];
  // One after the other, so that references follow the order of the charts. The number in a key
  // counts all references so far: with none before, a figure gets `chart-fig-1` and its script
  // `chart-py-2`.
  for (const chart of charts) {
    stored.push(await keepChart(chart, { files, folder: `charts/${chooseFolder(chart, owners)}` }));
  }
  return stored;
}

/** Which chart each folder belongs to; two folders whose names differ in case are one on most disks. */
function findOwners(conversations: Conversations): Map<string, string> {
  const turns = [...conversations.values()].flatMap((conversation) => [
    ...conversation.turns.values(),
  ]);
  // A turn without a response, or a response without charts, adds nothing.
  const charts = turns.flatMap(({ response }) => (response?.charts ?? []) as StoredChart[]);
  const owners = new Map<string, string>();
  for (const { id, figureFile, scriptFile } of charts) {
    for (const path of [figureFile?.path, scriptFile?.path]) {
      // `charts/growth/figure.json` gives `growth`; a path that is not in a folder below `charts/`
      // gives no owner. A chart kept without figure and script therefore claims nothing here.
      const folder = path && /^charts\/([^/]+)\//.exec(path)?.[1];
      if (folder) owners.set(folder.toLowerCase(), id);
    }
  }
  return owners;
}

function chooseFolder({ id, spec }: Chart, owners: Map<string, string>): string {
  // The same id keeps its folder even when its title has changed since. The name comes back in
  // lower case, as the map holds it.
  for (const [folder, owner] of owners) if (owner === id) return folder;
  const slug = englishSlug(spec.slug || spec.title || '', { fallback: 'chart', maxLength: 40 });
  let folder = slug;
  // A name that another chart owns is numbered from 2 upwards until one is free. Entering the
  // result in the map keeps the next chart of the same call from taking it: of two new charts with
  // the slug `growth`, the second gets the numbered name.
  for (let number = 2; owners.has(folder); number++) folder = numberedPath(slug, number);
  owners.set(folder, id);
  return folder;
}

async function keepChart(
  { id, version = 2, spec, figure, script, source }: Chart,
  { files, folder }: { files: DocumentFiles; folder: string },
): Promise<StoredChart> {
  // Without a figure the member stays undefined, and `stripUndefined` drops it before the document
  // is stored; the same goes for the script and the source.
  const figureFile = figure
    ? await files.place(Buffer.from(JSON.stringify(figure)), {
        path: `${folder}/figure.json`,
        mediaType: 'application/json',
        key: 'chart-fig-',
        rel: 'output',
      })
    : undefined;
  const scriptFile = script
    ? await files.place(Buffer.from(script), {
        path: `${folder}/plot.py`,
        mediaType: 'text/x-python',
        key: 'chart-py-',
        rel: 'output',
      })
    : undefined;
  const kept = source && (await keepSource(source, { files, folder }));
  return { id, version, spec, figureFile, scriptFile, source: kept };
}

/** Only an uploaded table has no other place among the research. */
async function keepSource(
  source: ChartSource,
  { files, folder }: { files: DocumentFiles; folder: string },
): Promise<ChartSource> {
  if (source.kind !== 'upload') return source;
  const name = englishFilename(source.path ?? '', 'data.csv');
  const table = await files.placeStored(source.object, {
    path: `${folder}/${name}`,
    mediaType: name.endsWith('.xlsx') ? officeMediaTypes.xlsx : 'text/csv',
    key: 'chart-src-',
    rel: 'input',
  });
  // When the bytes of the table are not on this machine the source stays as it was, without a
  // `workspacePath`, and the chart is kept all the same.
  return table ? { ...source, workspacePath: table.path } : source;
}
