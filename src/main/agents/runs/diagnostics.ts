/** Unexpected failures, for the log. People pass logs on, so nothing here may let anybody in. */

/** Only these fields are shown with their values: the others of a failed request hold its headers and its body. */
const TELLING_FIELDS = new Set("code errno syscall path status statusCode kind type stage signal message".split(" "));
const DEEPEST_CAUSE = 4;

const SECRETS: readonly (readonly [RegExp, string])[] = [
  [/(:\/\/)[^\s/]+@/g, "$1***@"],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]+/gi, "$1 ***"],
  [/((?:key|token|secret|password|authorization|cookie)["']?\s*(?:provided)?[:=]\s*["']?)[^\s"'&,;]+/gi, "$1***"],
  [/\bsk-[\w-]{8,}/g, "***"],
];

export function logUnhandledError(name: string, sessionId: string, error: unknown): void {
  const lines = [
    `══════════ ${name} 未处理异常 ══════════`,
    `sessionId: ${sessionId}`,
    `raw error 详细诊断:\n${formatErrorDiagnostics(error)}`,
    `══════════ ${name} 未处理异常 结束 ══════════`,
  ];
  console.error(lines.map((line) => `[Agent 服务] ${line}`).join("\n"));
}

export function formatErrorDiagnostics(value: unknown): string {
  return SECRETS.reduce((text, [secret, instead]) => text.replace(secret, instead), describe(value, 0));
}

function describe(value: unknown, depth: number): string {
  if (value === null || value === undefined) return `error 为 ${value}`;
  if (typeof value === "function") return `[类型: function] ${value.name || "anonymous"}`;
  if (typeof value !== "object") return `[类型: ${typeof value}] ${(value as string | number).toString()}`;
  const fields = Object.entries(value).map(([name, field]): [string, unknown] => {
    const isPlain = typeof field === "string" || typeof field === "number";
    return [name, isPlain && TELLING_FIELDS.has(name) ? field : "…"];
  });
  const json = JSON.stringify(Object.fromEntries(fields));
  const className = value.constructor?.name ?? "unknown";
  if (!(value instanceof Error)) {
    return `[类型: object, constructor: ${className}] keys: ${Object.keys(value).join(", ") || "(无)"} | JSON: ${json}`;
  }
  const { message, name, stack, cause } = value;
  return [
    `[类型: ${className}]`,
    `message: ${message || "(空)"}`,
    `name: ${name}`,
    stack && `stack(前4行): ${stack.split("\n").slice(0, 4).join("\n    ")}`,
    cause !== undefined && depth < DEEPEST_CAUSE && `cause: ${describe(cause, depth + 1)}`,
    fields.length > 0 && `额外属性: ${json}`,
  ]
    .filter(Boolean)
    .join("\n  | ");
}
