/** The host speaks as the programs do. By how it begins; what follows differs from computer to computer. */
const texts: readonly (readonly [beginning: string, text: string])[] = [
  ["App ID format invalid", "App ID 格式不对，应以 cli_ 开头"],
  ["App Secret is required", "请填写 App Secret"],
  ["Lark MCP credentials saved securely", "凭据已安全保存"],
  ["Unable to save Lark MCP credentials", "凭据没能保存"],
  ["Configure Lark MCP App ID and App Secret first", "请先保存 App ID 和 App Secret"],
  ["Workspace not found", "没有找到这个工作区"],
  ["Official Lark MCP enabled for this workspace", "已在这个工作区启用"],
  ["Unable to enable Lark MCP", "没能在这个工作区启用"],
  ["Lark MCP disabled for this workspace", "已在这个工作区停用"],
  ["Lark MCP is not enabled for this workspace", "这个工作区没有启用"],
  ["Unable to disable Lark MCP", "没能在这个工作区停用"],
  ["An unrelated lark-mcp entry already exists", "这个工作区已经有另一个名为 lark-mcp 的服务器"],
  ["Existing lark-mcp entry is not managed by Riziro", "名为 lark-mcp 的服务器不是在这里启用的，请在 MCP 设置中处理"],
  ["Official Lark MCP handshake", "连接成功"],
  ["Lark MCP stopped before responding", "Lark MCP 没有回应就退出了"],
  ["Lark MCP failed to start", "Lark MCP 没能启动，请检查 App ID、App Secret、网络和应用权限"],
  ["Unable to start Lark MCP", "Lark MCP 没能启动"],
  ["Lark MCP connection test timed out", "连接测试超时"],
  ["Official Lark CLI installed", "命令行工具已安装"],
  ["Official Lark CLI installation failed", "命令行工具没能安装"],
  ["Install failed: ", "命令行工具没能安装："],
  ["npm unavailable", "没有找到 npm，请先安装 Node.js"],
  ["Lark CLI unavailable", "请先安装命令行工具"],
  ["Login flow already running", "授权正在进行"],
  ["Lark MCP OAuth login is already running", "授权正在进行"],
  ["Login flow started", "授权已开始"],
  ["Failed to start login", "授权没能开始"],
  ["Lark login completed", "飞书授权已完成"],
  ["Lark login did not complete", "飞书授权没有完成"],
  ["Lark login timed out", "飞书授权超时，请重试"],
  ["Open the configuration URL", "先在浏览器中创建飞书应用，接着还要授权一次"],
  ["Open the authorization URL", "在浏览器中完成飞书授权"],
];

/**
 * Goes by the beginning of the message, with case and spaces counting, and the first entry that
 * fits wins. A longer beginning must therefore stand above a shorter one that it starts with. A
 * message without an entry comes back unchanged, and the test relies on that to find texts that
 * still need one.
 */
export function inChinese(message: string): string {
  // A text that ends in a full-width colon gets the rest of the message added: for "Install
  // failed: EACCES" the 16 characters of the beginning are cut off and "EACCES" follows the
  // Chinese text. With other entries whatever comes after the beginning is dropped.
  const [beginning = "", text = message] = texts.find(([start]) => message.startsWith(start)) ?? [];
  // The system's own words about a failure stay as they are.
  return text.endsWith("：") ? text + message.slice(beginning.length) : text;
}
