/** For a list that must name all fields, as in `satisfies EveryField<Channel>`: the compiler names one that is new. */
export type EveryField<Named, But extends keyof Named = never> = Record<Exclude<keyof Named, But>, unknown>;

/** A field that is undefined is none: records are compared, stored and sent as they are. */
export function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}
