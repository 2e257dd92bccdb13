/** What the person's server needs for the tunnel. It carries the token and private keys, so it is made only on request. */
import { shellText } from "@riziro/shared";
import type { TunnelSettings } from "@riziro/shared/messages";
import { parseUrl } from "@riziro/shared/phone";
import type { ControlMaterial } from "./control-identity";
import { controlCaScript } from "./control-ca-script";
import { officialArchive, serverProcessors, stableVersionOf, type Archive, type Release } from "./releases";

interface ServerArchive extends Archive {
  arch: string;
}

/**
 * A processor without an acceptable archive is left out, and the script then stops on such a
 * server with a message. Only when none is left does this throw, because the script could install
 * nothing anywhere.
 */
export function serverArchivesOf(release: Release, downloads: string): ServerArchive[] {
  const version = stableVersionOf(release);
  if (!version) throw new Error("只允许官方稳定版本");
  const found = serverProcessors.flatMap((arch) => {
    const archive = officialArchive(release, `frp_${version}_linux_${arch}.tar.gz`, downloads);
    return archive ? [{ ...archive, arch }] : [];
  });
  if (found.length === 0) throw new Error("官方 Release 未提供可校验的 linux frps 归档摘要，已拒绝生成部署指令");
  return found;
}

/** JSON's escapes are TOML's too, but for this one character. */
export const tomlText = (text: string) => JSON.stringify(text).replaceAll("\x7f", "\\u007F");

/**
 * Has to stay on one line: the script carries it behind a `#`, and a second line would be run as a
 * command.
 */
const portAdvice = ({ publicMode, serverPort, remotePort }: TunnelSettings) =>
  publicMode === "system"
    ? `控制端口 ${serverPort}/TCP 只向可信桌面来源开放；映射端口 ${remotePort} 仅回环绑定，不对公网开放；对外只需 443/TCP（Caddy 终止 TLS）。`
    : `仅需开放控制端口 ${serverPort}/TCP（限桌面可信来源）与 TCP 映射端口 ${remotePort}/TCP；不要在服务器终止 WSS，frps 只做透明 TCP 转发。`;

/**
 * In system mode the mapped port listens on loopback alone, where Caddy on the same server
 * forwards to it. The token goes through `tomlText`, so a line break in it becomes an escape and
 * the setting keeps to its line. The empty last item gives the file its final newline.
 */
const serverConfig = ({ serverPort, remotePort, authToken, publicMode }: TunnelSettings) =>
  [
    `bindPort = ${serverPort}`,
    ...(publicMode === "system" ? ['proxyBindAddr = "127.0.0.1"'] : []),
    `allowPorts = [{ single = ${remotePort} }]`,
    'auth.method = "token"',
    `auth.token = ${tomlText(authToken)}`,
    "transport.tls.force = true",
    'transport.tls.certFile = "/etc/frp/server.crt"',
    'transport.tls.keyFile = "/etc/frp/server.key"',
    'log.to = "console"',
    'log.level = "warn"',
    "",
  ].join("\n");

/**
 * The service runs as `frp`, not as root. That is why the script gives its files to the group
 * `frp` with mode 640: the service can read them but not change them.
 */
const SERVICE = `[Unit]
Description=frps for Riziro
After=network-online.target
Wants=network-online.target

[Service]
User=frp
Group=frp
ExecStart=/usr/local/bin/frps -c /etc/frp/frps.toml
Restart=on-failure
RestartSec=5
NoNewPrivileges=true
ProtectSystem=strict
ProtectHome=true
PrivateTmp=true

[Install]
WantedBy=multi-user.target
`;

/** A line of its own in no certificate and no configuration. */
const END = "RIZIRO_END_OF_FILE";
/**
 * The quoted end mark stops the shell from expanding the content, so a token with `$HOME` in it
 * arrives as written. Trimming and adding one newline puts the mark on its own line, whether or
 * not the content ended with a newline. The path is not quoted, so it may hold no blanks.
 */
const writeFile = (path: string, mode: string, content: string) =>
  `cat > ${path} <<'${END}'\n${content.trimEnd()}\n${END}\nchown root:frp ${path}\nchmod ${mode} ${path}`;

/** Can be pasted as it is: everything that it installs is in it, or is downloaded and checked by it. */
function deployScript(settings: TunnelSettings, material: ControlMaterial, archives: readonly ServerArchive[]) {
  // What `uname -m` may print for each archive. Every name in `serverProcessors` needs an entry
  // here, or its pattern would read "undefined".
  const machines: Readonly<Record<string, string>> = {
    amd64: "x86_64|amd64",
    arm64: "aarch64|arm64",
    arm: "armv7l|armv6l|arm",
    386: "i386|i686",
  };
  const cases = archives.map(
    ({ arch, name, url, sha256 }) =>
      `  ${machines[arch]}) name=${shellText(name)}; url=${shellText(url)}; sum=${shellText(sha256)} ;;`,
  );
  // `set -eu` ends the script at the first failed step, so an archive with another digest is never
  // unpacked. The old configuration is copied before it is overwritten and compared afterwards; an
  // equal copy is removed, which leaves `before` empty and the last message unsaid. The restart
  // comes after all files are written. `\${name%.tar.gz}` is escaped for the shell to work out: it
  // gives the folder within the archive.
  return `#!/bin/sh
# 在你自己的服务器上以 root 运行。内含 Token 与私钥，不要发给别人。
# ${portAdvice(settings)}
set -eu
umask 077
[ "$(id -u)" = 0 ] || { echo "请以 root 运行" >&2; exit 1; }
case "$(uname -m)" in
${cases.join("\n")}
  *) echo "官方没有适合这台服务器处理器的 frps" >&2; exit 1 ;;
esac
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
curl -fL --proto '=https' -o "$work/$name" "$url"
echo "$sum  $work/$name" | sha256sum -c -
tar -xzf "$work/$name" -C "$work"
getent group frp >/dev/null || groupadd --system frp
id frp >/dev/null 2>&1 || useradd --system --no-create-home --shell /usr/sbin/nologin --gid frp frp
install -m 755 "$work/\${name%.tar.gz}/frps" /usr/local/bin/frps
install -d -o root -g frp -m 750 /etc/frp
${writeFile("/etc/frp/server.crt", "640", material.serverCert)}
${writeFile("/etc/frp/server.key", "640", material.serverKey)}
before=
if [ -e /etc/frp/frps.toml ]; then
  before="/etc/frp/frps.toml.$(date +%Y%m%d-%H%M%S)"
  cp -p /etc/frp/frps.toml "$before"
fi
${writeFile("/etc/frp/frps.toml", "640", serverConfig(settings))}
if [ -n "$before" ] && [ "$(cat "$before")" = "$(cat /etc/frp/frps.toml)" ]; then
  rm "$before"
  before=
fi
${writeFile("/etc/systemd/system/frps.service", "644", SERVICE)}
systemctl daemon-reload
systemctl enable frps
systemctl restart frps
echo "frps 已启动。回到 Riziro 点「开始连接」。"
[ -z "$before" ] || echo "frps 原来的设置保存在 $before。别的隧道还要用的（例如 allowPorts 里的端口），请加回 /etc/frp/frps.toml，再运行 systemctl restart frps。"
`;
}

/**
 * Differs from `END`, because the script's own here-documents lie within this one and must not end
 * it.
 */
const END_OF_COMMAND = "RIZIRO_DEPLOY";

/**
 * The script for a terminal: one command, so that a failed step does not end the person's login. The blank before it
 * keeps its keys out of many shells' history.
 */
export const deployCommand = (...parts: Parameters<typeof deployScript>): string =>
  ` $([ "$(id -u)" = 0 ] || echo sudo) sh <<'${END_OF_COMMAND}'\n${deployScript(...parts)}${END_OF_COMMAND}\n`;

export function deploymentFiles(
  settings: TunnelSettings,
  material: ControlMaterial,
  archives: readonly ServerArchive[],
): Record<string, string> {
  const { serverAddr, publicMode, publicUrl, remotePort } = settings;
  if (!serverAddr) throw new Error("导出部署材料需要服务器地址");
  const host = (publicUrl && parseUrl(publicUrl)?.hostname) || serverAddr;
  return {
    "frps.toml": serverConfig(settings),
    "frps.service": SERVICE,
    "ca.crt": material.caCert,
    "ca.key": material.caKey,
    "server.crt": material.serverCert,
    "server.key": material.serverKey,
    "deploy.sh": deployScript(settings, material, archives),
    "control-ca.sh": controlCaScript(serverAddr),
    ...(publicMode === "system" && { Caddyfile: `${host} {\n  reverse_proxy 127.0.0.1:${remotePort}\n}\n` }),
    "README.md": `# 让手机从外面连接这台电脑

1. 把 \`deploy.sh\` 传到你自己的服务器，以 root 运行：\`sh deploy.sh\`
2. ${portAdvice(settings)}
${publicMode === "system" ? "3. 安装 Caddy，并使用这里的 `Caddyfile`。\n" : ""}
这些文件含有 Token 与私钥。部署后请从电脑上删除，不要发给别人。

\`control-ca.sh\` 只供想自行管理证书的人使用，一般不需要。
`,
  };
}
