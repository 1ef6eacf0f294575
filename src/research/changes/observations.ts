/*
 * Records an observation: its grounds are turned into references and body members, these are
 * joined with what was observed in a new record, and the saved version is read back as a view.
 */
import { newRecord } from '#research/records/new-record';
import type { ResearchRoom } from '#research/research-room';
import type { ObservationNode } from '#view/board';
import type { Author } from '#view/projected-record';
import type { ObservationBody } from '#yarex4/types';
import { citeGrounds, type Grounds } from './observations/grounds.ts';

export interface ObservationInput
  extends Grounds,
    Pick<ObservationBody, 'summary' | 'measurements' | 'failure' | 'limitations' | 'method'> {}

type Room = Pick<ResearchRoom, 'native' | 'nativeTarget' | 'read' | 'saveRecord'>;

/** Records what was seen in an execution, is told by a source, or follows from other observations. */
export async function addObservation(
  room: Room,
  input: ObservationInput,
  author?: Author,
): Promise<ObservationNode> {
  const { basis, summary, measurements, failure, limitations, method } = input;
  // These members are optional. Undefined, an empty text and an empty list are all dropped below,
  // while `basis` and `summary` are written as given.
  const given = Object.entries({ measurements, failure, limitations, method });
  // Grounds are cited before anything is saved, so a refusal here leaves no observation behind.
  const { refs, body } = await citeGrounds(room, input);
  const observation = newRecord('observation', {
    refs,
    body: {
      basis,
      summary,
      ...Object.fromEntries(given.filter(([, value]) => value?.length)),
      ...body,
    },
  });
  const { record } = await room.saveRecord(observation, { author });
  return room.read((view) => view.observationView(record));
}
