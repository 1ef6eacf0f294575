/** The dotted keys of all texts in a catalogue. */
export type KeysOf<Group> = {
  [Name in keyof Group & string]: Group[Name] extends string
    ? Name
    : `${Name}.${KeysOf<Group[Name]>}`;
}[keyof Group & string];
