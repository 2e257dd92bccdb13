/** Which presets, Skills, tools and services the agents of a workspace have, and what one of them is to use next. */
import { isPresetToolName } from "@riziro/shared/product-tools";
import type { RuntimeCapabilityReference, RuntimeCapabilityRequest } from "@riziro/shared/plugins";
import * as z from "zod";
import { change, id, references, runtime } from "./inputs";
import type { OperationCall, OperationFamily } from "./operation";
import type { Person } from "./person";
import { failedBecause } from "./plugin-host-error";
import { numberOf, scopesOf } from "./workspace";

export interface RuntimePorts {
  capabilitiesOf(workspaceId: string): Promise<{ presets: string[]; skills: string[]; services: string[] }>;
  isSessionOf(sessionId: string, workspaceId: string): boolean;
  /** Then its agents are out of reach. */
  coreHasData(): boolean;
  /** The agent of the session reads it with the next message. */
  tellAgent(sessionId: string, news: string): void;
  person: Pick<Person, "confirm">;
}

const request = { workspaceId: id, sessionId: id.optional(), runtime, declaration: z.object({ references }) };
const kinds = { preset: "预设", skill: "Skill", tool: "工具", service: "MCP 服务器" };

export function runtimeOperations({
  capabilitiesOf,
  isSessionOf,
  coreHasData,
  tellAgent,
  person,
}: RuntimePorts): OperationFamily<"runtime.capabilities.resolve" | "runtime.capabilities.inject"> {
  /** Of what was named, what is there. */
  async function resolve(
    call: OperationCall,
    { workspaceId, sessionId, runtime, declaration }: RuntimeCapabilityRequest,
  ) {
    scopesOf(call, workspaceId);
    if (sessionId && !isSessionOf(sessionId, workspaceId)) throw failedBecause("会话不存在");
    const { presets, skills, services } = await capabilitiesOf(workspaceId);
    const isThere = ({ kind, id }: RuntimeCapabilityReference) =>
      kind === "tool" ? isPresetToolName(id) : { preset: presets, skill: skills, service: services }[kind].includes(id);
    const references = declaration.references.filter(isThere);
    const revision = numberOf(JSON.stringify([workspaceId, runtime, references]));
    const fingerprint = revision.toString(16);
    const snapshot = { snapshotId: fingerprint, fingerprint, runtime, references, revision };
    return { ...snapshot, effectiveFrom: "next_turn" as const, outcome: "committed" as const };
  }

  return {
    "runtime.capabilities.resolve": {
      permission: "runtime.capabilities.read",
      input: z.object(request),
      run: (input, call) => resolve(call, input),
    },
    // What an agent has is the person's to decide, in its preset. It is told which of that it is to use.
    "runtime.capabilities.inject": {
      permission: "runtime.capabilities.inject",
      asksPerson: true,
      input: z.object({ ...request, ...change }),
      async run(input, call) {
        const { sessionId, expectedRevision } = input;
        if (!sessionId) throw failedBecause("请指定会话");
        if (coreHasData()) throw failedBecause("会话现在由 Core 运行，插件的请求传不到它的 Agent");
        const snapshot = await resolve(call, input);
        if (snapshot.revision !== expectedRevision) throw failedBecause("能力已有变化，请重新读取");
        const named = snapshot.references.filter(({ kind }) => kind !== "preset");
        if (named.length === 0) throw failedBecause("没有可以使用的能力");
        const list = named.map(({ kind, id }) => `${kinds[kind]} ${id}`).join("、");
        await person.confirm(call, "runtime.capabilities.inject", {
          ...input,
          deed: `让 Agent 在下一轮使用：${list}`,
        });
        call.signal.throwIfAborted();
        tellAgent(sessionId, `用户同意了插件「${call.plugin.manifest.name}」的请求：请在本轮使用 ${list}。`);
        return { ...snapshot, references: named };
      },
    },
  };
}
