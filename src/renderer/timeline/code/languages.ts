/**
 * Turns the word behind a code fence, or a file's path, into a grammar name, and the word also
 * into a name to show. Grammar lookup lowercases the word, gives null for plain text and
 * `mermaid`, then tries the aliases; a word without one passes through, so a result does not prove
 * that such a grammar exists. Display names have their own table, so a new language may need an
 * entry in both.
 */
const aliases: Readonly<Record<string, string>> = {
  sh: "shellscript",
  bash: "shellscript",
  shell: "shellscript",
  zsh: "shellscript",
  js: "javascript",
  mjs: "javascript",
  cjs: "javascript",
  mts: "typescript",
  h: "c",
  hpp: "cpp",
  ps1: "powershell",
  ts: "typescript",
  py: "python",
  rb: "ruby",
  yml: "yaml",
  "c++": "cpp",
  "c#": "csharp",
  cs: "csharp",
  kt: "kotlin",
  rs: "rust",
  md: "markdown",
  tf: "terraform",
  dockerfile: "docker",
};

/** The name of the grammar for the word behind a code fence; null for what is no language. */
export function grammarOf(word: string): string | null {
  const name = word.toLowerCase();
  if (["", "text", "plaintext", "txt", "plain", "mermaid"].includes(name)) return null;
  // Only own keys count, or a word such as `constructor` would find what every object inherits.
  return Object.hasOwn(aliases, name) ? aliases[name]! : name;
}

/** By its extension, or by its name where it has none. */
export function grammarOfFile(path: string): string | null {
  // The last piece counts: `src/main.ts` gives `ts`, then `typescript`; `Dockerfile` gives
  // `dockerfile`, then `docker`.
  return grammarOf(path.split(/[./\\]/).at(-1)!);
}

const displayNames: Readonly<Record<string, string>> = {
  js: "JavaScript",
  javascript: "JavaScript",
  ts: "TypeScript",
  typescript: "TypeScript",
  tsx: "TSX",
  jsx: "JSX",
  py: "Python",
  rb: "Ruby",
  cpp: "C++",
  "c++": "C++",
  cs: "C#",
  csharp: "C#",
  kt: "Kotlin",
  rs: "Rust",
  sh: "Shell",
  zsh: "Shell",
  yml: "YAML",
  md: "Markdown",
  tf: "Terraform",
  html: "HTML",
  css: "CSS",
  scss: "SCSS",
  less: "LESS",
  json: "JSON",
  xml: "XML",
  sql: "SQL",
  graphql: "GraphQL",
  php: "PHP",
  plaintext: "Text",
  text: "Text",
};

export function languageDisplayName(word: string): string {
  if (!word) return "Code";
  const name = word.toLowerCase();
  return Object.hasOwn(displayNames, name) ? displayNames[name]! : name[0]!.toUpperCase() + name.slice(1);
}
