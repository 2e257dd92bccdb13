/** For a list that must name all fields, as in `satisfies EveryField<Channel>`: the compiler names one that is new. */
export type EveryField<Named, But extends keyof Named = never> = Record<Exclude<keyof Named, But>, unknown>;

type Present<Fields> = {
  [Name in keyof Fields as undefined extends Fields[Name] ? never : Name]: Fields[Name];
} & { [Name in keyof Fields as undefined extends Fields[Name] ? Name : never]?: Exclude<Fields[Name], undefined> };

/** A field that is undefined is none: records are compared, stored and sent as they are. */
export const withoutAbsent = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Present<Fields>;
