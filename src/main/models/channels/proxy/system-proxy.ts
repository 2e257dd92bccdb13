/** Which proxy the operating system is set to. */
import type { Registry } from "@riziro/desktop/processes";
import type { RunCommand } from "../system-program";
import { readExceptions, SIMPLE_NAMES } from "./exceptions";

/**
 * The difference between the last two decides whether anything is sent: "none" lets requests go
 * directly, while "unknown" makes `systemProxy` throw.
 */
type SystemProxy =
  | { kind: "found"; address: string; exceptions: string[] }
  /** The system says that it uses none. */
  | { kind: "none"; message: string }
  /** The system does not say. */
  | { kind: "unknown"; message: string };

export interface SystemProxyPorts {
  platform: NodeJS.Platform;
  run: RunCommand;
  registry: Pick<Registry, "read">;
  environment: NodeJS.ProcessEnv;
}

export async function detectSystemProxy({
  platform,
  run,
  registry,
  environment,
}: SystemProxyPorts): Promise<SystemProxy> {
  switch (platform) {
    case "darwin":
      return orUnknown("macOS 代理检测失败", () => askMacOs(run));
    case "win32":
      return orUnknown("Windows 代理检测失败", async () => askWindows(registry));
    case "linux":
      // Needs no `orUnknown`: it only looks up variables and asks no other program.
      return readEnvironment(environment);
    default:
      return { kind: "unknown", message: `不支持的平台: ${platform}` };
  }
}

/** Such a script is a foreign program. */
const BY_SCRIPT = "系统的代理由自动配置脚本决定，Riziro 不执行这种脚本，请手动填写地址";

/**
 * A failed question must not end as "none", or requests would go out directly although a proxy may
 * be set.
 */
async function orUnknown(message: string, ask: () => Promise<SystemProxy>): Promise<SystemProxy> {
  try {
    return await ask();
  } catch (error) {
    console.error(`[系统代理检测] ${message}:`, error);
    return { kind: "unknown", message };
  }
}

/** Of the connection that is in use. What holds only for another one stands further in. */
async function askMacOs(run: RunCommand): Promise<SystemProxy> {
  const answer = await run("scutil", ["--proxy"]);
  // Takes the text between the braces and drops the indexes, so "0 : *.local" and "1 : 169.254/16"
  // leave two entries parted by white space, which `readExceptions` splits.
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(answer)?.[1]?.replace(/\d+ : /g, "") ?? "";
  // Exactly two blanks of indentation mark the outermost level. Deeper lines, such as those under
  // `__SCOPED__`, do not match and cannot overwrite these values.
  const values = new Map([...answer.matchAll(/^ {2}(\w+) : (.*)$/gm)].map(([, name, value]) => [name, value!.trim()]));
  // The order is the preference. The proxy for HTTPS is itself addressed by http, as the second
  // column says.
  for (const [kind, protocol] of [
    ["HTTPS", "http"],
    ["HTTP", "http"],
    ["SOCKS", "socks5"],
  ] as const) {
    const [host, port] = [values.get(`${kind}Proxy`), values.get(`${kind}Port`)];
    // A host can still be listed while its switch is 0, so the host alone proves nothing.
    if (values.get(`${kind}Enable`) !== "1" || !host) continue;
    const name = host.includes(":") ? `[${host}]` : host;
    const address = `${protocol}://${name}${port ? `:${port}` : ""}`;
    const simple = values.get("ExcludeSimpleHostnames") === "1" ? [SIMPLE_NAMES] : [];
    return { kind: "found", address, exceptions: [...readExceptions(exceptions), ...simple] };
  }
  // Asked last, so a fixed proxy wins over a script.
  if (values.get("ProxyAutoConfigEnable") === "1") return { kind: "none", message: BY_SCRIPT };
  return { kind: "none", message: "系统未配置代理" };
}

const INTERNET_SETTINGS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";

function askWindows(registry: Pick<Registry, "read">): SystemProxy {
  const setting = (name: string) => registry.read(INTERNET_SETTINGS, name);
  if (!setting("ProxyEnable")) {
    return { kind: "none", message: setting("AutoConfigURL") ? BY_SCRIPT : "系统未启用代理" };
  }
  const server = setting("ProxyServer")?.toString().trim();
  const address = server && (server.includes("=") ? fromProtocolList(server) : server);
  if (!address) return { kind: "unknown", message: "无法读取代理服务器地址" };
  const exceptions = readExceptions(setting("ProxyOverride")?.toString() ?? "");
  return { kind: "found", address: /^\w+:\/\//.test(address) ? address : `http://${address}`, exceptions };
}

/** Windows can have one proxy for each protocol: "ftp=a:1;https=b:2;socks=c:3". */
function fromProtocolList(list: string): string | undefined {
  const entries = list.split(";").map((entry) => entry.trim().split("="));
  // Whichever of the two is listed first wins: the example above gives "b:2". SOCKS counts only
  // without either, and a list with ftp alone gives undefined, which the caller reports as
  // unknown.
  const web = entries.find(([protocol]) => protocol === "http" || protocol === "https")?.[1];
  const socks = entries.find(([protocol]) => protocol === "socks")?.[1];
  return web ?? (socks && `socks5://${socks}`);
}

function readEnvironment(environment: NodeJS.ProcessEnv): SystemProxy {
  const names = ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy"];
  // The first name with a non-empty value wins, so HTTPS goes before HTTP and an empty variable
  // counts as unset.
  const address = names.map((name) => environment[name]).find(Boolean);
  const exceptions = readExceptions(environment["NO_PROXY"] ?? environment["no_proxy"] ?? "");
  return address ? { kind: "found", address, exceptions } : { kind: "none", message: "系统未配置代理环境变量" };
}
