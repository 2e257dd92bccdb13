import type { LanguageRegistration } from "shiki/core";

type Grammar = () => Promise<{ default: LanguageRegistration[] }>;

/** Each grammar is loaded when the first code in its language is shown. */
export const grammars: Readonly<Record<string, Grammar>> = {
  javascript: () => import("shiki/langs/javascript.mjs"),
  typescript: () => import("shiki/langs/typescript.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  json: () => import("shiki/langs/json.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  shellscript: () => import("shiki/langs/shellscript.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  tsx: () => import("shiki/langs/tsx.mjs"),
  jsx: () => import("shiki/langs/jsx.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  c: () => import("shiki/langs/c.mjs"),
  cpp: () => import("shiki/langs/cpp.mjs"),
  ruby: () => import("shiki/langs/ruby.mjs"),
  csharp: () => import("shiki/langs/csharp.mjs"),
  kotlin: () => import("shiki/langs/kotlin.mjs"),
  terraform: () => import("shiki/langs/terraform.mjs"),
  docker: () => import("shiki/langs/docker.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  xml: () => import("shiki/langs/xml.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
};

const aliases: Readonly<Record<string, string>> = {
  sh: "shellscript",
  bash: "shellscript",
  shell: "shellscript",
  zsh: "shellscript",
  js: "javascript",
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

/** The grammar for the word behind a code fence, or null when there is none: then the code stays plain. */
export function grammarOf(word: string): string | null {
  const name = word.toLowerCase();
  const grammar = Object.hasOwn(aliases, name) ? aliases[name]! : name;
  return Object.hasOwn(grammars, grammar) ? grammar : null;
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
