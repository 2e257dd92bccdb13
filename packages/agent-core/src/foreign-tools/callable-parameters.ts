/**
 * Some providers refuse a request in which a tool's parameter has a Chinese name, and Claude's library leaves such tools
 * out. So the model gets other names for them, and everybody else, the person too, sees those of the server.
 */
import { isRecord } from "@riziro/shared";
import * as z from "zod";
import { knownToolName, type AgentRuntimeAdapter, type AgentTool, type ToolInput } from "../contract";
import { callableName } from "./callable-name";

const LONGEST_NAME = 64;
/**
 * Dots pass here although callableName would replace them, so a name like "a.b" is never renamed.
 */
const isCallable = (name: string) => /^[a-zA-Z0-9_.-]{1,64}$/.test(name);

type Names = Map<string, string>;

/** With the names of the model for a tool's parameters, where it needs any. Those within a parameter may be anything. */
function namesOf({ foreign }: AgentTool): Names {
  const { properties } = foreign?.parameters ?? {};
  const odd = isRecord(properties) ? Object.keys(properties).filter((name) => !isCallable(name)) : [];
  // "城市" has no letter to keep and becomes "unnamed_" with six hex digits of its hash, which tell
  // it from other such names. The result stays within 64: at most 57 characters, the underscore
  // and the six digits.
  return new Map(odd.map((name) => [name, callableName(name, LONGEST_NAME)]));
}

/**
 * Works in both directions, depending on the map. Keys that are not in it stay, and values are not
 * looked into, so nested names are left alone.
 */
const renamed = (input: ToolInput, names: Names): ToolInput =>
  Object.fromEntries(Object.entries(input).map(([name, value]) => [names.get(name) ?? name, value]));

/**
 * Call it only when namesOf found a name to change: that proves `properties` to be a record, which
 * the cast relies on.
 */
function renamedParameters({ properties, required, ...schema }: Record<string, unknown>, names: Names) {
  const described = Object.entries(properties as Record<string, unknown>).map(([name, property]) => {
    if (!names.has(name)) return [name, property];
    // The server's name moves into the description, or the model would lose its meaning: "城市"
    // described as "目的地" becomes "城市：目的地". A property that is no record keeps only the name.
    const { description, ...rest } = isRecord(property) ? property : {};
    return [names.get(name), { ...rest, description: description ? `${name}：${String(description)}` : name }];
  });
  // `required` has to follow the same map, or it would demand keys that `properties` no longer
  // has.
  return {
    ...schema,
    properties: Object.fromEntries(described) as object,
    ...(Array.isArray(required) && { required: required.map((name: string) => names.get(name) ?? name) }),
  };
}

export function withCallableParameters({ query, ...adapter }: AgentRuntimeAdapter): AgentRuntimeAdapter {
  return {
    ...adapter,
    async *query(request) {
      const odd = new Map<string, { toModel: Names; toServer: Names }>();
      const tools = request.tools.map((tool): AgentTool => {
        const toModel = namesOf(tool);
        if (toModel.size === 0) return tool;
        const toServer = new Map([...toModel].map(([name, other]) => [other, name]));
        // Looked up later by the tool name that the runtime reports, in permission requests and in
        // tool_use blocks, so the key must be that name.
        odd.set(knownToolName(tool), { toModel, toServer });
        return {
          ...tool,
          input: z.looseObject({}),
          foreign: { ...tool.foreign!, parameters: renamedParameters(tool.foreign!.parameters, toModel) },
          // The loose schema above lets the model's names through unchecked. The tool's own schema
          // knows only the server's names, so it can check the input only after the renaming.
          run: (input, call) => tool.run(tool.input.parse(renamed(input, toServer)), call),
        };
      });
      if (odd.size === 0) return yield* query(request);

      const asServer = (toolName: string, input: ToolInput) => {
        const names = odd.get(toolName);
        return names ? renamed(input, names.toServer) : input;
      };
      const messages = query({
        ...request,
        tools,
        // The person decides on the server's names. An input that is allowed goes back under the
        // model's names, because that is how the tool was announced and `run` translates it once
        // more.
        async canUseTool(toolName, input, call) {
          const decision = await request.canUseTool(toolName, asServer(toolName, input), call);
          const names = odd.get(toolName);
          if (!names || decision.behavior === "deny") return decision;
          return { ...decision, updatedInput: renamed(decision.updatedInput, names.toModel) };
        },
      });
      for await (const message of messages) {
        if (message.type !== "assistant") {
          yield message;
          continue;
        }
        // What the model asked for is shown with the server's names too. The blocks are copied, so
        // the runtime's own message keeps its input.
        const content = message.message.content.map((block) =>
          block.type === "tool_use" ? { ...block, input: asServer(block.name, block.input as ToolInput) } : block,
        );
        yield { ...message, message: { ...message.message, content } };
      }
    },
  };
}
