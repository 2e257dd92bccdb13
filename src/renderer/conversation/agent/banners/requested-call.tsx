import type { PermissionRequest } from "@riziro/shared/messages";

const block =
  "rounded-md border border-border bg-background px-3 py-2 font-mono text-control whitespace-pre-wrap wrap-anywhere";

/** Exactly what would be done. */
export function RequestedCall({ request: { command, toolInput, description } }: { request: PermissionRequest }) {
  if (command !== undefined) return <pre className={block}>{command}</pre>;
  if (Object.keys(toolInput).length === 0) return <p>{description}</p>;
  return <pre className={block}>{JSON.stringify(toolInput, null, 2)}</pre>;
}
