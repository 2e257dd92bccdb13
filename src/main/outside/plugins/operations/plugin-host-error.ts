import type { PluginFailure } from "@riziro/shared/plugins";

/** Crosses to the plugin's page as it is. Of every other failure the page learns nothing. */
export class PluginHostError extends Error {
  override name = "PluginHostError";

  constructor(
    readonly code: PluginFailure["code"],
    message: string,
    readonly retryable = false,
    readonly details?: Record<string, unknown>,
  ) {
    super(message);
  }
}

/** For the author of the plugin, who cannot mend what they do not know. It names nothing of the person's. */
export const failedBecause = (...problems: string[]) =>
  new PluginHostError("PLUGIN_INTERNAL_ERROR", "插件宿主操作失败", false, { problems });

export function failureOf(error: unknown): PluginFailure {
  if (!(error instanceof PluginHostError)) {
    return { code: "PLUGIN_INTERNAL_ERROR", message: "插件宿主操作失败", retryable: false };
  }
  const { code, message, retryable, details } = error;
  return { code, message, retryable, ...(details && { details }) };
}

/** Ends what a plugin does that has lost its rights, or is about to be another one. */
export const rightsRevoked = () => new PluginHostError("PLUGIN_REVOKED", "插件请求已取消（插件授权已撤销）");
