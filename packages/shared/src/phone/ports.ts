/** What a program may listen on without special rights. */
export const isOpenPort = (port: unknown): port is number =>
  Number.isInteger(port) && (port as number) >= 1024 && (port as number) <= 65_535;
export const PORT_RULE = "端口必须是 1024-65535 之间的整数";

/** At which a router leads phones to this desktop. */
export const isPublicPort = (port: unknown): port is number => port === 443 || isOpenPort(port);
export const PUBLIC_PORT_RULE = "公网端口必须是 443 或 1024-65535 之间的整数";
