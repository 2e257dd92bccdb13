/**
 * What people hear who have sent something of a kind that the bot cannot read there. Undefined for kinds that are not among
 * `names`: nobody may have written those.
 */
export const tellUnreadable = (names: Readonly<Record<string, string>>, kind: string, readable: string) =>
  Object.hasOwn(names, kind) ? `⚠️ 我在这里读不了${names[kind]}，只能读${readable}。` : undefined;
