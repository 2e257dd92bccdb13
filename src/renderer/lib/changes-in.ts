/** The fields that are others now: a save that holds only these leaves alone what another window has changed meanwhile. */
export function changesIn<Input extends object>(before: object, after: Input): Partial<Input> {
  const isChanged = ([name, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify((before as Record<string, unknown>)[name]);
  return Object.fromEntries(Object.entries(after).filter(isChanged)) as Partial<Input>;
}
