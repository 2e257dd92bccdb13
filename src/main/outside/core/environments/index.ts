/** Named places where agents work: this computer, a paired Core, or a host to which a Core is brought over SSH. */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import { createKeyedQueue } from "@riziro/storage/work";
import type {
  ExecutionEnvironment,
  ExecutionEnvironmentInput,
  ExecutionEnvironmentList,
  ExecutionEnvironmentUpdate,
} from "@riziro/shared/messages";
import type { SshDeployment } from "../ssh/deploy";
import type { CoreTargetManager } from "../targets";
import { createEnvironment, updateEnvironment } from "./rules";
import { openStoredEnvironments, seedEnvironments, type StoredEnvironments } from "./stored";

export interface EnvironmentPorts {
  path: string;
  targets: Pick<
    CoreTargetManager,
    "snapshot" | "select" | "forwardOf" | "attachForwarded" | "endForward" | "endUnusedForwards"
  >;
  /** This desktop has the program that it would bring to a host. */
  canDeploy(): boolean;
  /**
   * What it resolves with is passed on to attachForwarded, together with the environment's name
   * and id.
   */
  deploy(host: string, window: DesktopWindow): Promise<SshDeployment>;
}

type Environments = ReturnType<typeof createEnvironments>;

/**
 * Joins the stored list with the live state of the targets. Each operation reads the document,
 * works out a whole new value and writes that back, so anything read before an await may be out of
 * date after it.
 */
export function createEnvironments({ path, targets, canDeploy, deploy }: EnvironmentPorts) {
  const document = openStoredEnvironments(path);
  const opening = createKeyedQueue();

  // An untouched document is filled from the known targets on its first reading and written at
  // once, so the ids made for them stay the same in later readings.
  function read(): StoredEnvironments {
    const { value } = document.read();
    if (value.initialized || value.environments.length > 0) return value;
    // The seed brings an empty others, so the stored one has to come last or the entries that
    // could not be understood would be lost.
    const first = { ...value, ...seedEnvironments(targets.snapshot()), others: value.others };
    document.write(first);
    return first;
  }
  function find({ environments }: StoredEnvironments, id: string): ExecutionEnvironment {
    const environment = environments.find((each) => each.id === id);
    if (!environment) throw new Error("环境不存在");
    return environment;
  }
  const remotes = () => targets.snapshot().targets.filter(({ kind }) => kind === "remote");

  // The first local environment is home. Further local ones may be created, and they can be
  // deleted.
  const homeOf = ({ environments }: StoredEnvironments) => environments.find(({ kind }) => kind === "local")?.id;
  /** What the window works with it may have chosen elsewhere. Of several that lead there it is the one opened last. */
  function currentIn({ environments, currentId }: StoredEnvironments, window?: DesktopWindow): string | undefined {
    const inUse = targets.snapshot(window?.id).currentId;
    // An SSH environment stores no targetId, so it is recognised by the forward behind the target
    // in use.
    const leading = environments.filter(({ id, kind, targetId }) =>
      kind === "ssh" ? targets.forwardOf(inUse) === id : targetId === inUse,
    );
    // If two environments lead to the target in use and the second was opened last, the second is
    // current. If the stored id leads elsewhere, the first that fits is taken, and with none the
    // result is undefined.
    return (leading.find(({ id }) => id === currentId) ?? leading[0])?.id;
  }
  function listOf(stored: StoredEnvironments, window?: DesktopWindow): ExecutionEnvironmentList {
    const currentId = currentIn(stored, window);
    return {
      environments: stored.environments,
      homeId: homeOf(stored),
      ...(currentId && { currentId }),
      canDeploy: canDeploy(),
    };
  }

  // Resolves with the id of the target that the window now works with. It writes nothing to the
  // document, so a failure here leaves the stored current environment as it was.
  async function connect({ id, name, kind, targetId, sshHost }: ExecutionEnvironment, window: DesktopWindow) {
    if (kind !== "ssh") {
      if (!targetId) throw new Error("环境缺少关联内核");
      const selected = await targets.select(targetId, window, kind === "local");
      // Selecting is not enough: the snapshot it returns must also show this target as connected.
      const isThere = selected.targets.some(({ id, status }) => id === targetId && status === "connected");
      if (!isThere) throw new Error("本机内核尚未就绪，请稍后重试");
      return targetId;
    }
    if (!sshHost) throw new Error("SSH 环境缺少主机");
    return targets.attachForwarded({ ...(await deploy(sshHost, window)), name, environmentId: id }, window);
  }

  return {
    list: (window?: DesktopWindow) => listOf(read(), window),

    create(input: ExecutionEnvironmentInput): ExecutionEnvironment {
      const stored = read();
      const environment = createEnvironment(input, remotes());
      // The rules throw before this line, so refused input leaves the file untouched.
      document.write({ ...stored, environments: [...stored.environments, environment] });
      return environment;
    },

    update(input: ExecutionEnvironmentUpdate): ExecutionEnvironment {
      const stored = read();
      const updated = updateEnvironment(find(stored, input.id), input, remotes());
      // Replaced in its place, since the order decides which local environment is home.
      const environments = stored.environments.map((each) => (each.id === updated.id ? updated : each));
      document.write({ ...stored, environments });
      return updated;
    },

    async delete(id: string, window?: DesktopWindow): Promise<ExecutionEnvironmentList> {
      const known = read();
      const { name } = find(known, id);
      if (id === homeOf(known)) throw new Error(`「${name}」不能删除`);
      // The forward ends before the entry goes. If ending it fails, the environment is still
      // listed and can be deleted again.
      await targets.endForward(id);
      // Another one may have been deleted meanwhile.
      const { currentId, ...stored } = read();
      const environments = stored.environments.filter((each) => each.id !== id);
      // The stored current id is dropped when it names the deleted environment.
      const next = { ...stored, environments, ...(currentId && currentId !== id && { currentId }) };
      // Marked as set up, so that a list emptied by deletion is not seeded again on the next
      // reading.
      document.write({ ...next, initialized: true });
      return listOf(next, window);
    },

    /** Environments open one after another: each may bring a program to its host first. */
    open: (id: string, window: DesktopWindow) =>
      opening.run("open", async () => {
        const targetId = await connect(find(read(), id), window);
        // Another window may still work through one.
        await targets.endUnusedForwards();
        // Connecting can take long, so the document is read again; writing the earlier value would
        // undo changes made meanwhile.
        const stored = read();
        const environment = stored.environments.find((each) => each.id === id);
        if (!environment) {
          // The environment went while its connection was being made, so a forward opened for it
          // is ended here.
          await targets.endForward(id);
          throw new Error("环境已被删除");
        }
        // Written only once the connection stands.
        document.write({ ...stored, currentId: id });
        return { environment, targetId };
      }),
  };
}

/**
 * List, delete and open pass the asking window on, because the current environment can differ
 * between windows.
 */
export function registerEnvironmentHandlers(messages: PageMessages, environments: Environments): void {
  messages.handle("execution-environment:list", ({ window }) => environments.list(window));
  messages.handle("execution-environment:create", (_, input) => environments.create(input));
  messages.handle("execution-environment:update", (_, input) => environments.update(input));
  messages.handle("execution-environment:delete", ({ window }, id) => environments.delete(id, window));
  messages.handle("execution-environment:open", ({ window }, id) => environments.open(id, window));
}
