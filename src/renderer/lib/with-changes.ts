/** The record itself when the changes bring nothing new, so that nobody draws it again. */
export function withChanges<Fields extends object>(record: Fields, changes: Partial<Fields>): Fields {
  const names = Object.keys(changes) as (keyof Fields)[];
  return names.some((name) => changes[name] !== record[name]) ? { ...record, ...changes } : record;
}
