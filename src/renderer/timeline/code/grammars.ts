/*
 * Maps the names of grammars to functions that import them from Shiki. The highlight worker looks
 * a name up here and answers null if it is not in the table, so that code stays uncoloured.
 */
import type { LanguageRegistration } from "shiki/core";

/**
 * The default export is a list, since a language such as html brings along the ones embedded in
 * it.
 */
type Grammar = () => Promise<{ default: LanguageRegistration[] }>;

/** Each grammar is loaded when the first code in its language is shown. */
export const grammars: Readonly<Record<string, Grammar>> = {
  // A key must be a name under which Shiki registers the grammar: the worker compares it with the
  // loaded languages, and then passes it on as the language to colour by.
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
  scss: () => import("shiki/langs/scss.mjs"),
  graphql: () => import("shiki/langs/graphql.mjs"),
  powershell: () => import("shiki/langs/powershell.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
};
