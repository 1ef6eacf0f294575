import { randomUUID } from 'node:crypto';
import { cutText } from '#base/cut-text';
import type { Author } from '#view/projected-record';

/** Whom the activity feed names for a commit. */
export interface ActivityActor {
  readonly kind: 'human' | 'agent';
  readonly name: string;
  /** The person for whom an agent acted. */
  readonly behalf?: string;
}

export interface CommitActivity {
  readonly actor: ActivityActor;
  /** Shared by the commits of one request or one agent turn. */
  readonly group?: string;
}

/** One request of a person, or one turn of an agent: all that it changes is one activity. */
export interface ActivityScope {
  researchActivity?: string;
}

export function activityAuthor(author: Author, scope: ActivityScope): Author {
  scope.researchActivity ??= randomUUID();
  return { ...author, activity: scope.researchActivity };
}

const trailer = 'Sylvent-Activity';

/** The commit message, followed by who made the change. */
export function activityMessage(text: string, author: unknown): string {
  const message = cutText(text, 1000).replaceAll('\0', ' '); // it is an argument for git
  const actor = readActor(author);
  if (!actor) return message;
  const group = readGroup((author as { activity?: unknown }).activity);
  const value = Buffer.from(JSON.stringify({ ...actor, ...group })).toString('base64url');
  return `${message}\n\n${trailer}: ${value}`;
}

/** What the value of the trailer says; null when it is none of ours. */
export function readActivity(value: string): CommitActivity | null {
  if (!/^[\w-]{1,4096}$/.test(value)) return null;
  try {
    const activity = JSON.parse(Buffer.from(value, 'base64url').toString());
    const actor = readActor(activity);
    return actor && { actor, ...readGroup(activity.group) };
  } catch {
    return null; // the commit is shown under the name that git has
  }
}

export function readActor(value: unknown): ActivityActor | null {
  const { kind, name, ...more } = Object(value) as Record<string, unknown>;
  if ((kind !== 'human' && kind !== 'agent') || typeof name !== 'string' || !name.trim()) {
    return null;
  }
  const behalf = more.onBehalfOf || more.for || more.behalf;
  return {
    kind,
    name: cutText(name, nameLimit),
    ...(kind === 'agent' &&
      typeof behalf === 'string' &&
      behalf && { behalf: cutText(behalf, nameLimit) }),
  };
}

const nameLimit = 200;

function readGroup(group: unknown): { group?: string } {
  const uuid = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
  return typeof group === 'string' && uuid.test(group) ? { group } : {};
}
