/**
 * Compares two readings of a workspace's servers and skills and lists the differences, servers
 * first. Both kinds go through one generic diff, which finds an item by its key and reports it by
 * its name; the kind is then put before the change, as in mcp_added. A missing reading counts as
 * empty.
 */
type Change = "added" | "removed" | "enabled" | "disabled";
export interface CapabilityChange {
  type: `${"mcp" | "skill"}_${Change}`;
  name: string;
}
interface Switch {
  name: string;
  enabled: boolean;
}
type Capabilities = { mcpServers: readonly Switch[]; skills: readonly (Switch & { slug: string })[] };

/** What a workspace gained, lost, switched on and off between two readings of it. */
export function diffWorkspaceCapabilities(
  before: Capabilities | undefined,
  after: Capabilities | undefined,
): CapabilityChange[] {
  const servers = diff(before?.mcpServers ?? [], after?.mcpServers ?? [], ({ name }) => name);
  // With the slug as key, a new name alone is no change, whereas a renamed server counts as added
  // and removed.
  const skills = diff(before?.skills ?? [], after?.skills ?? [], ({ slug }) => slug);
  return [
    ...servers.map(({ change, name }) => ({ type: `mcp_${change}` as const, name })),
    ...skills.map(({ change, name }) => ({ type: `skill_${change}` as const, name })),
  ];
}

function diff<Item extends Switch>(before: readonly Item[], after: readonly Item[], keyOf: (item: Item) => string) {
  const old = new Map(before.map((item) => [keyOf(item), item]));
  const kept = new Set(after.map(keyOf));
  const changes: { change: Change; name: string }[] = [];
  for (const item of after) {
    const previous = old.get(keyOf(item));
    if (!previous) changes.push({ change: "added", name: item.name });
    else if (previous.enabled !== item.enabled) {
      changes.push({ change: item.enabled ? "enabled" : "disabled", name: item.name });
    }
  }
  // Removals come after the loop, in the old order and with the name last known.
  for (const item of before) if (!kept.has(keyOf(item))) changes.push({ change: "removed", name: item.name });
  return changes;
}
