import type { YarexObjects } from '#research/files/file-index';
import { hexOf } from '#yarex4/file-identity';
import type { FileTarget, Turn } from '#yarex4/types';
import type { StoredChart } from './charts.ts';
import type { HostRecord } from './host-record.ts';
import type { StoredResponse } from './turn.ts';

/** The record of a message or an answer, with all that its turn leaves to files. */
export async function withLongParts(
  record: HostRecord,
  { turn, objects }: { turn: Turn; objects: YarexObjects },
): Promise<HostRecord> {
  const read = (file: FileTarget | undefined) => readText(objects, file);
  if (record.type === 'sylvent.message') {
    const text = await read(turn.request.textFile as FileTarget | undefined);
    return { ...record, body: { ...record.body, ...(text !== null && { text }) } };
  }
  const { replyFile, charts, timeline } = turn.response as StoredResponse;
  const reply = await read(replyFile);
  return {
    ...record,
    body: {
      ...record.body,
      ...(reply !== null && { reply }),
      ...(charts && { charts: await Promise.all(charts.map((chart) => readChart(chart, read))) }),
      ...(timeline && { timeline }),
      ...(timeline?.activities?.length && { activities: timeline.activities }),
    },
  };
}

async function readChart(
  { figureFile, scriptFile, ...chart }: StoredChart,
  read: (file: FileTarget | undefined) => Promise<string | null>,
): Promise<object> {
  const figure = parseFigure(await read(figureFile));
  const script = await read(scriptFile);
  return { ...chart, ...(figure !== null && { figure }), ...(script !== null && { script }) };
}

function parseFigure(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    return null; // the chart is shown without its drawing
  }
}

/** Null where the file is gone: then the document's own, shorter text has to do. */
async function readText(
  objects: YarexObjects,
  file: FileTarget | undefined,
): Promise<string | null> {
  return file?.digest ? objects.read(hexOf(file.digest)).then(String, () => null) : null;
}
