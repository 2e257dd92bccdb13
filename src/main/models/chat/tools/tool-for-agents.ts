/*
 * Gives an agent a way to add an HTTP tool to Chat. The schema settles the shape of what the agent
 * sends, run gathers the HTTP fields into one config, and create decides whether the tool can be
 * kept. What create throws, as for a parameter in the host name, fails the call before success is
 * told.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import type { ChatTools } from ".";

const param = z.object({
  name: z.string().min(1),
  type: z.enum(["string", "number", "integer", "boolean", "array", "object"]),
  description: z.string(),
  required: z.boolean().optional(),
});

/** With it an agent makes the tools that a person wants in Chat. They work once the person has switched them on. */
export const toolForAgents = ({ create }: Pick<ChatTools, "create">): AgentTool =>
  defineAgentTool({
    server: "chat-tools",
    name: "create_chat_tool",
    title: "给 Chat 添加工具",
    description:
      "给 Chat 模式添加一个调用 HTTP API 的自定义工具。只在用户想让 Chat 能查询或操作某个服务时使用；先用命令确认接口可用，再创建。",
    input: () =>
      z.object({
        id: z.string().describe("模型调用它时的函数名：字母开头，只含字母、数字、下划线和连字符"),
        name: z.string().min(1).describe("用户看到的名称"),
        description: z.string().min(1).describe("告诉模型它做什么、何时使用"),
        params: z.array(param).optional().describe("模型要给出的参数"),
        method: z.enum(["GET", "POST", "PUT", "PATCH", "DELETE"]),
        urlTemplate: z.string().describe("完整地址；主机名写明，其他位置用 {{参数名}} 代入参数"),
        headers: z.record(z.string(), z.string()).optional().describe("密钥只放在这里，它会加密保存"),
        bodyTemplate: z.string().optional().describe("用于 POST、PUT 和 PATCH；JSON 里用 {{参数名}} 代入参数"),
        resultPath: z.string().optional().describe("只取响应 JSON 的一部分，例如 data.items[0].name"),
      }),
    async run({ method, urlTemplate, headers, bodyTemplate, resultPath, ...tool }) {
      // Optional fields that were not given are left out altogether, not set to undefined. An
      // empty bodyTemplate would still be passed on, since the check is for undefined.
      const httpConfig = {
        method,
        urlTemplate,
        ...(headers && { headers }),
        ...(bodyTemplate !== undefined && { bodyTemplate }),
        ...(resultPath !== undefined && { resultPath }),
      };
      // After the HTTP fields are taken out, tool holds just id, name, description and params.
      create({ ...tool, category: "custom", httpConfig });
      const told = jsonOutcome({
        created: tool.id,
        message: `已添加，默认关闭。请告诉用户：在“设置 → Chat 工具 → 自定义工具”里打开「${tool.name}」就能使用。`,
      });
      return { ...told, left: { id: tool.id, name: tool.name } };
    },
  });
