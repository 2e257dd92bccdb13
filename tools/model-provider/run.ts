/*
 * Starts the provider from the command line and keeps it running until Ctrl+C. It logs a line for
 * each request, with the key shown only as right, wrong or absent, and prints how to reach it,
 * play a service or order an error.
 */
import { parseArgs } from "node:util";
import { behaviours } from "./behaviours";
import { services, startModelProvider } from "./index";

/**
 * Skips node, the script and one more argument; options are read only after that.
 */
const { values } = parseArgs({
  args: process.argv.slice(3),
  options: { port: { type: "string", default: "4010" }, key: { type: "string", default: "sk-riziro-test" } },
});

const provider = await startModelProvider({
  key: values.key,
  port: Number(values.port),
  onRequest: ({ method, path, model, key }) => {
    const keyText = { right: "正确", wrong: "错误", none: "没有" }[key];
    console.log(`${new Date().toLocaleTimeString("zh-CN")}  ${method} ${path}  模型 ${model ?? "—"}  密钥 ${keyText}`);
  },
});

console.log(`模型服务已启动，按 Ctrl+C 结束。

  服务端点   ${provider.url}/v1        （Anthropic、Gemini、Ollama 填 ${provider.url}）
  API Key    ${values.key}

扮演真实的服务：在设置里把代理设为 ${provider.url}，渠道的服务端点以 http:// 开头，例如
  ${services
    .slice(0, 4)
    .map(({ baseUrl, model }) => `${baseUrl}（模型 ${model}）`)
    .join("\n  ")}

让它出错：在地址中加上一段，例如 ${provider.url}/html/v1
  ${Object.keys(behaviours).filter(Boolean).join("  ")}
`);
process.on("SIGINT", () => void provider.close().then(() => process.exit(0)));
