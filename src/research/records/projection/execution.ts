/*
 * Flattens an execution for readers: its stored body, then its `sylvent.result` extension, then
 * the logs and the fields computed here. Each later layer wins over the earlier ones, so the
 * extension can replace body fields but not `status`, `task` or `outputs`. File keys become
 * content hashes through `cited`.
 */
import type { ProjectedExecution } from '#view/projected-record';
import { hexOf } from '#yarex4/file-identity';
import type { ExecutionBody, YarexRecord } from '#yarex4/types';
import { nameOf } from './cite.ts';
import type { Cited } from './cited.ts';
import { extensionOf } from './extension.ts';

export function projectExecution(
  { id, body }: YarexRecord<string, ExecutionBody>,
  cited: Cited,
): ProjectedExecution {
  const { executorId } = extensionOf(body, 'sylvent.runtime');
  const task = cited.record(body.task);
  return {
    ...body,
    ...extensionOf(body, 'sylvent.result'),
    ...findLogs(body, cited),
    start: id,
    task: task ? nameOf(task) : '',
    status: body.state,
    executor: { ...body.executor, ...(typeof executorId === 'string' && { id: executorId }) },
    outputs: body.outputs.flatMap(({ path, file }) => {
      // An output whose key names no cited file is dropped.
      const output = cited.file(file);
      return output ? { path, object: hexOf(output.digest), byteSize: output.size } : [];
    }),
  };
}

const namedLogs = {
  runEvents: 'run-events.jsonl',
  computeLog: 'compute.jsonl',
  resourcesLog: 'resources.jsonl',
};

/** The SHA-256 of each log; the first is what the agent itself reported. */
function findLogs({ logs = [] }: ExecutionBody, cited: Cited): Partial<ProjectedExecution> {
  const files = logs.flatMap((key) => {
    const file = cited.file(key);
    return file ? { name: cited.path(key), hash: hexOf(file.digest) } : [];
  });
  // Matches on the path in the reference's locator; if two logs share a path, the earlier one
  // counts.
  const named = Object.entries(namedLogs).flatMap(([member, name]) => {
    const file = files.find((log) => log.name === name);
    return file ? [[member, file.hash]] : [];
  });
  // The first log that resolves: if the first key names no file, the second takes its place.
  return { ...(files[0] && { log: files[0].hash }), ...Object.fromEntries(named) };
}
