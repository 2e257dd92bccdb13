/** What an environment may look like. Pages show the refusals as they stand here. */
import { isAbsolute } from "node:path";
import { isRecord } from "@riziro/shared";
import type {
  ExecutionEnvironment,
  ExecutionEnvironmentInput,
  ExecutionEnvironmentUpdate,
} from "@riziro/shared/messages";

/**
 * Lengths are counted in UTF-16 units, so a character outside the basic plane counts as two.
 */
const MOST_NAME_CHARACTERS = 80;
const MOST_HOST_CHARACTERS = 200;
const MOST_FOLDERS = 50;
const MOST_PATH_CHARACTERS = 4096;
const MOST_VARIABLES = 200;
const MOST_VARIABLE_NAME_CHARACTERS = 256;
const MOST_VALUE_CHARACTERS = 32_768;

/** The Cores that an environment may lead to, besides that of this machine. */
type RemoteTargets = readonly { id: string }[];

/**
 * Builds a new environment from a page's input, or throws with the words the page shows. Only the
 * destination that belongs to the kind is kept: a sshHost given with a paired one is dropped
 * without a check.
 */
export function createEnvironment(
  { name, kind, targetId, sshHost, lifecycle, ...work }: ExecutionEnvironmentInput,
  remotes: RemoteTargets,
  now = Date.now(),
): ExecutionEnvironment {
  if (!["local", "paired", "ssh"].includes(kind)) throw new Error("环境类型无效");
  return {
    id: `env-${crypto.randomUUID()}`,
    name: checkedName(name),
    kind,
    ...(kind === "local" && { targetId: "local" }),
    ...(kind === "paired" && { targetId: checkedTarget(targetId, remotes) }),
    ...(kind === "ssh" && { sshHost: checkedSshHost(sshHost) }),
    ...checkedWork(work),
    lifecycle: kind === "local" || lifecycle === "app" ? "app" : "detached",
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Returns a changed copy and leaves the given environment as it is. The kind and id cannot change,
 * and a lifecycle given for a local environment is ignored.
 */
export function updateEnvironment(
  environment: ExecutionEnvironment,
  { id: _, name, targetId, sshHost, lifecycle, ...work }: ExecutionEnvironmentUpdate,
  remotes: RemoteTargets,
  now = Date.now(),
): ExecutionEnvironment {
  // worktreeDefault is taken out of the rest because checkedWork leaves it out when false; an old
  // true left in the rest would otherwise survive being switched off.
  const { kind, folders, envVars, worktreeDefault = false, ...rest } = environment;
  if (targetId !== undefined && kind !== "paired") throw new Error("只有配对环境可以更换关联内核");
  if (sshHost !== undefined && kind !== "ssh") throw new Error("只有 SSH 环境可以修改主机");
  return {
    ...rest,
    kind,
    ...(name !== undefined && { name: checkedName(name) }),
    ...(targetId !== undefined && { targetId: checkedTarget(targetId, remotes) }),
    ...(sshHost !== undefined && { sshHost: checkedSshHost(sshHost) }),
    ...(lifecycle && kind !== "local" && { lifecycle }),
    ...checkedWork({ folders, envVars, worktreeDefault, ...work }),
    updatedAt: now,
  };
}

function checkedName(name: unknown): string {
  const trimmed = typeof name === "string" ? name.trim() : "";
  if (!trimmed) throw new Error("请输入环境名称");
  if (trimmed.length > MOST_NAME_CHARACTERS) throw new Error(`环境名称最多 ${MOST_NAME_CHARACTERS} 个字`);
  return trimmed;
}

function checkedTarget(targetId: string | undefined, remotes: RemoteTargets): string {
  // An undefined targetId matches no remote and is refused here, which is why the assertion below
  // holds.
  if (!remotes.some(({ id }) => id === targetId)) throw new Error("请选择已配对的远程内核");
  return targetId!;
}

/** A destination as `ssh` takes it, and nothing that it would take for an option. */
function checkedSshHost(host: unknown): string {
  const trimmed = typeof host === "string" ? host.trim() : "";
  // No blanks or control characters anywhere, and no hyphen at the start or right after an "@":
  // "me@build" passes, "-oProxyCommand=x" and "me@-host" do not.
  const isOne = /^[^\s\p{Cc}-][^\s\p{Cc}]*$/u.test(trimmed) && !/@-/.test(trimmed);
  if (!isOne || trimmed.length > MOST_HOST_CHARACTERS) throw new Error("SSH 主机名无效");
  return trimmed;
}

type Work = Pick<ExecutionEnvironmentInput, "folders" | "envVars" | "worktreeDefault">;

function checkedWork({ folders, envVars, worktreeDefault }: Work) {
  // Trimmed before the set is made, so "/work " and "/work" become one, in the place of the first.
  // The limit below counts what is left.
  const names = [...new Set(folders.map((folder) => folder.trim()).filter(Boolean))];
  if (names.length > MOST_FOLDERS) throw new Error(`文件夹最多 ${MOST_FOLDERS} 个`);
  for (const folder of names) {
    // What counts as absolute follows the platform this runs on; "~/" is let through unexpanded.
    const isWhole = isAbsolute(folder) || folder.startsWith("~/");
    if (!isWhole || folder.length > MOST_PATH_CHARACTERS) throw new Error(`文件夹必须是绝对路径或 ~/ 开头: ${folder}`);
  }
  const variables = Object.entries(envVars);
  if (variables.length > MOST_VARIABLES) throw new Error(`环境变量最多 ${MOST_VARIABLES} 个`);
  for (const [name, value] of variables) {
    // Letters, digits and underscores, with no digit in front: "A1" passes, "1A" does not.
    const isName = /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && name.length <= MOST_VARIABLE_NAME_CHARACTERS;
    if (!isName) throw new Error(`环境变量名无效: ${name}`);
    // An empty string is a valid value.
    const isValue = typeof value === "string" && value.length <= MOST_VALUE_CHARACTERS;
    if (!isValue) throw new Error(`环境变量值无效: ${name}`);
  }
  return { folders: names, envVars, ...(worktreeDefault === true && { worktreeDefault }) };
}

/**
 * Tells which stored entries can be used. It looks at types, not at the limits above, and does not
 * check targetId or sshHost, so code that needs one of those must test for it.
 */
export function isEnvironment(value: unknown): value is ExecutionEnvironment {
  if (!isRecord(value)) return false;
  const { id, name, kind, lifecycle, folders, envVars, createdAt, updatedAt } = value;
  return (
    typeof id === "string" &&
    id !== "" &&
    typeof name === "string" &&
    ["local", "paired", "ssh"].includes(kind as string) &&
    ["app", "detached"].includes(lifecycle as string) &&
    Array.isArray(folders) &&
    folders.every((folder) => typeof folder === "string") &&
    isRecord(envVars) &&
    typeof createdAt === "number" &&
    typeof updatedAt === "number"
  );
}
