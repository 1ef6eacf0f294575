import type { Author, Cite } from '#view/projected-record';

/** What the conversation engine says in a record; the store keeps the members that it knows. */
export type HostBody = { readonly [member: string]: unknown };

/** One event of a conversation, in the shape in which the conversation engine writes and reads it. */
export interface HostRecord<Body = HostBody> {
  readonly id: string;
  readonly type: string;
  readonly author: Author;
  readonly time: string;
  readonly cites: readonly Cite[];
  readonly body: Body;
}

/** What a person, the host or another agent asked for. */
export interface MessageBody extends HostBody {
  readonly role: 'user' | 'host' | 'agent';
  readonly text: string;
  readonly conversation: string;
}

/** A record to write; the store finds out what is missing. */
export interface HostRecordInput<Body = HostBody> {
  readonly type: string;
  readonly id?: string;
  readonly author?: unknown;
  readonly time?: string;
  readonly cites?: readonly Cite[];
  readonly body?: Body;
}

/** Signs what the program keeps for itself. */
export const sylvent: Author = { kind: 'agent', name: 'Sylvent', model: 'unknown' };
