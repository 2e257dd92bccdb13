// The library stays out of the host's bundle and its start. All of it comes in through this file.
import { preload } from "@riziro/agent-core/preload";
import type { SubscriptionProvider } from "@riziro/shared/providers";

export type PiLibrary = typeof import("./used") &
  Pick<typeof import("@earendil-works/pi-ai"), "InMemoryCredentialStore">;

/** Put together once: every turn asks for it. */
let library: PiLibrary | undefined;

export async function loadLibrary(): Promise<PiLibrary> {
  await preload("@earendil-works/pi-coding-agent");
  const { InMemoryCredentialStore } = await import("@earendil-works/pi-ai");
  return (library ??= { ...(await import("@earendil-works/pi-coding-agent")), InMemoryCredentialStore });
}

/** Written out, since the build takes what it finds imported. */
const transports = {
  "anthropic-messages": () => import("@earendil-works/pi-ai/api/anthropic-messages"),
  "google-generative-ai": () => import("@earendil-works/pi-ai/api/google-generative-ai"),
  "mistral-conversations": () => import("@earendil-works/pi-ai/api/mistral-conversations"),
  "openai-codex-responses": () => import("@earendil-works/pi-ai/api/openai-codex-responses"),
  "openai-completions": () => import("@earendil-works/pi-ai/api/openai-completions"),
  "openai-responses": () => import("@earendil-works/pi-ai/api/openai-responses"),
};

/** Ahead of the first request, which would otherwise load these in one piece. */
export async function loadTransport(transport: keyof typeof transports): Promise<void> {
  await Promise.all([preload(`@earendil-works/pi-ai/api/${transport}`), preload("undici")]);
  await transports[transport]();
}

/** A small part of the whole: enough to tell what a model can do, and what it costs. */
export async function loadCatalog() {
  await preload("@earendil-works/pi-ai/providers/all");
  const [{ getBuiltinModels, getBuiltinProviders }, { calculateCost, getSupportedThinkingLevels }] = await Promise.all([
    import("@earendil-works/pi-ai/providers/all"),
    import("@earendil-works/pi-ai/models"),
  ]);
  return { getBuiltinModels, getBuiltinProviders, calculateCost, getSupportedThinkingLevels };
}

export async function loadSubscriptionProvider(provider: SubscriptionProvider) {
  const { normalizeContext } = await import("@earendil-works/pi-ai/utils/transcript");
  const { auth, streamSimple } =
    provider === "xai"
      ? (await import("@earendil-works/pi-ai/providers/xai")).xaiProvider()
      : (await import("@earendil-works/pi-ai/providers/openai-codex")).openaiCodexProvider();
  return { auth, streamSimple, normalizeContext };
}
