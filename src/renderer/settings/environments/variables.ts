/** One line each, "NAME=value". Empty lines and comments are skipped; a later line with the same name holds. */
export function parseVariables(text: string): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const [place, line] of text.split(/\r?\n/).entries()) {
    const trimmed = line.trim();
    if (!trimmed || trimmed.startsWith("#")) continue;
    const end = trimmed.indexOf("=");
    if (end < 1) throw new Error(`第 ${place + 1} 行需为 KEY=VALUE`);
    const name = trimmed.slice(0, end).trim();
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`第 ${place + 1} 行的变量名无效: ${name}`);
    variables[name] = trimmed.slice(end + 1).trim();
  }
  return variables;
}

export const writeVariables = (variables: Readonly<Record<string, string>>): string =>
  Object.entries(variables)
    .map(([name, value]) => `${name}=${value}`)
    .join("\n");
