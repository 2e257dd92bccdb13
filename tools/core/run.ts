/** A Core on this machine, for trials beside `npm run demo`, with whose model it works. */
import { homedir } from "node:os";
import path from "node:path";
import { startCoreProcess } from "./start";

/**
 * Starts a Core in a folder under the person's home, on port 4030, with one channel ready for use.
 * It then prints the address and token to enter, and runs until Ctrl+C.
 */
const token = "core-riziro-demo";
const now = Date.now();
const models = [{ id: "riziro-small", name: "Riziro Small", enabled: true }];
const channel = { id: "demo", name: "那边的演示模型", provider: "anthropic-compatible", models, enabled: true };
/**
 * The channel file is written anew at each start, over what was there.
 */
const core = await startCoreProcess(
  path.join(homedir(), ".riziro-demo-core"),
  { token, coreId: "demo-core", port: 4030 },
  {
    ".riziro/channels.json": JSON.stringify({
      version: 1,
      channels: [
        { ...channel, baseUrl: "http://127.0.0.1:4020", apiKey: "sk-riziro-demo", createdAt: now, updatedAt: now },
      ],
    }),
  },
);
console.log(`内核已启动，按 Ctrl+C 结束。

  地址    ${core.url}
  Token   ${token}

在 Riziro 的“设置 → 远程连接 → Core”里添加它，然后在侧边栏底部切换。它使用 \`npm run demo\` 的演示模型。`);
// Waits for the Core's process to end before this one does.
process.on("SIGINT", () => void core.stop().then(() => process.exit(0)));
