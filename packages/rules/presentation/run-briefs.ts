import { cutText } from '#base/cut-text';
import { isObject } from '#base/is-object';
import type { Activity } from './transcript-view.ts';

/** What every page keeps of a run: pages ask for all of an activity when somebody opens it. */
export function briefRun<Run extends { readonly activities?: readonly Activity[] }>(run: Run): Run {
  return run.activities ? { ...run, activities: run.activities.map(briefActivity) } : run;
}

/** Tells what an agent did, whatever that returned: a tool can reply with half a megabyte. */
export function briefActivity(activity: Activity): Activity {
  if (activity.type === 'subagent') {
    const { activities = [] } = activity as { activities?: readonly Activity[] };
    return { ...activity, activities: activities.map(briefActivity) };
  }
  const { command, input, output } = activity;
  const brief: Activity = {
    ...activity,
    result: undefined,
    results: undefined,
    arguments: briefArguments(activity),
    command: keepStart(command),
    input: keepStart(input),
    output: typeof output === 'string' ? keepStart(output) : output,
    aggregated_output: keepEnd(activity.aggregated_output),
  };
  const isPartial = Object.keys(activity).some((name) => brief[name] !== activity[name]);
  return isPartial ? { ...brief, partial: true } : activity;
}

/** The longest text, in UTF-16 units. */
export const activityLimit = 500;

function briefArguments({ tool, arguments: given }: Activity): unknown {
  if (given === undefined || JSON.stringify(given).length <= activityLimit) return given;
  const { operations } = Object(given);
  if (tool !== 'batch_canvas' || !Array.isArray(operations)) return undefined;
  const [firstTitle] = operations.flatMap((operation) => findTitle(operation) ?? []);
  return { operationsCount: operations.length, ...(firstTitle && { firstTitle }) };
}

function findTitle(operation: unknown): string | undefined {
  const { title, patch, label } = Object(operation);
  const titles = [title, isObject(patch) && patch.title, label];
  const found = titles.find((text) => typeof text === 'string' && text.trim());
  return found && cutText(found.trim(), 60);
}

function keepStart(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined;
  return text.length > activityLimit ? `${cutText(text, activityLimit)}…` : text;
}

/** Of what a command printed the end tells most. */
function keepEnd(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined;
  if (text.length <= activityLimit) return text;
  return `…${text.slice(-activityLimit).replace(/^[\udc00-\udfff]/, '')}`;
}
