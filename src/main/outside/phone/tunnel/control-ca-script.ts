import { isIP } from "node:net";
import { OWN_CA } from "./control-identity";

/** For people who keep the certificates of their server themselves. */
export function controlCaScript(serverAddr: string): string {
  const isAddress = isIP(serverAddr) !== 0;
  const name = `${isAddress ? "IP" : "DNS"}:${serverAddr}`;
  const check = isAddress ? `-verify_ip '${serverAddr}'` : `-verify_hostname '${serverAddr}'`;
  return `#!/bin/sh
# 可选：自行签发 frps 控制证书（默认不需要，Riziro 已生成并托管）。
set -eu
umask 077
[ "$(id -u)" = 0 ] || { echo "请以 root 在 frps 服务器执行" >&2; exit 1; }
command -v openssl >/dev/null || { echo "需要 openssl" >&2; exit 1; }
getent group frp >/dev/null || groupadd --system frp
id frp >/dev/null 2>&1 || useradd --system --no-create-home --shell /usr/sbin/nologin --gid frp frp
for file in ca.key ca.crt server.key server.crt /etc/frp/server.key /etc/frp/server.crt; do
  [ ! -e "$file" ] || { echo "拒绝覆盖已有 $file" >&2; exit 1; }
done
openssl ecparam -name prime256v1 -genkey -noout -out ca.key
openssl req -x509 -new -sha256 -days 3650 -key ca.key -out ca.crt -subj "/CN=Riziro FRP Control CA" \\
  -addext "basicConstraints=critical,CA:TRUE" -addext "keyUsage=critical,keyCertSign,cRLSign"
openssl ecparam -name prime256v1 -genkey -noout -out server.key
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
openssl req -new -sha256 -key server.key -out "$work/server.csr" -subj "/CN=Riziro FRP Control"
cat > "$work/server.ext" <<'EXTENSIONS'
basicConstraints=critical,CA:FALSE
keyUsage=critical,digitalSignature
extendedKeyUsage=serverAuth
subjectAltName=${name}
EXTENSIONS
openssl x509 -req -sha256 -days 365 -in "$work/server.csr" -CA ca.crt -CAkey ca.key -CAcreateserial \\
  -CAserial "$work/ca.srl" -extfile "$work/server.ext" -out server.crt
openssl verify -CAfile ca.crt -purpose sslserver ${check} server.crt
chmod 600 ca.key server.key
install -d -o root -g frp -m 750 /etc/frp
install -o frp -g frp -m 600 server.crt /etc/frp/server.crt
install -o frp -g frp -m 600 server.key /etc/frp/server.key
echo "自行管理控制 CA 时，请把 ca.crt 复制为电脑上的 ~/.riziro/frp/control/${OWN_CA}，再重新开始隧道。"
`;
}
