/**
 * Other programs of this machine hand tasks to the agent, each with a token of its own: each is one turn in a session
 * that the person can see. The file of a task is written before it is accepted, so the same request runs once, whatever
 * crashes. What they may order only reads, and `readsOnly` of a run stands above every mode, unless the person has let a
 * program write.
 */
import { createHash, randomUUID } from "node:crypto";
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { diskReason, errorCode } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import type { TaskServiceState } from "@riziro/shared/messages";
import { openTaskConfig, type TaskConfig } from "./config";
import { createLocalExecutor, type ExecutorPorts } from "./executor/executor";
import { createTaskGateway } from "./gateway/gateway";
import { createTaskNodes } from "./gateway/nodes";
import { startTaskServer } from "./http/server";
import { openPairings } from "./pairings";
import { CAPABILITIES } from "./protocol/capabilities";
import { openTaskEventLog } from "./store/event-log";
import { openTaskStore } from "./store/task-store";

interface TaskServicePorts extends ExecutorPorts {
  paths: { config: string; folder: string };
  /** What tasks for this Riziro name as their target. */
  agentId: string;
  version: string;
}

interface RunningService {
  address: string;
  cancelTasksOf(clientName: string, which?: { onlyWriting: boolean }): void;
  close(): Promise<void>;
}

const NODE_HEARTBEAT_INTERVAL_MS = 30_000;
const DEVELOPMENT_AGENT_ID = "dazedo-dez";

export function createTaskService(ports: TaskServicePorts) {
  const { paths, agentId, version } = ports;
  const configFile = openTaskConfig(paths.config);
  const pairings = openPairings(join(paths.folder, "clients.json"), agentId);
  const changes = createKeyedQueue();
  let running: RunningService | undefined;
  let failure: string | undefined;

  async function open(config: TaskConfig): Promise<RunningService> {
    const store = await openTaskStore(paths.folder);
    const nodes = createTaskNodes();
    const executor = createLocalExecutor(ports, config);
    const events = await openTaskEventLog(join(paths.folder, "events"));
    const gateway = createTaskGateway({
      nodes,
      store,
      events,
      resolveExecutor: () => executor,
      pairingOf: pairings.idOf,
    });
    const startedAt = Date.now();
    const suffix = createHash("sha256").update(randomUUID()).digest("hex").slice(0, 8);
    const instanceId = `instance_${startedAt}_${suffix}`;

    const expired = gateway.expireOrphanedTasks(agentId, "节点进程重启，任务无法原地恢复");
    if (expired > 0) console.info(`[DozerOdedid] 节点重启恢复：${expired} 个非终态任务已标记为 expired`);
    gateway.cancelTasksOfStrangers(agentId);
    // The right to write may have been taken back meanwhile.
    for (const { name, mayWrite } of pairings.list()) {
      if (!mayWrite) gateway.cancelTasksOf(name, agentId, { onlyWriting: true });
    }
    const { authenticate } = pairings;
    const server = await startTaskServer({
      gateway,
      authenticate,
      port: config.port,
      readArtifactContent: executor.readTranscript,
    }).catch(async (error: unknown) => {
      await store.close();
      throw error;
    });

    // Tasks that have waited since an earlier start begin now, and not for a service that could not open.
    gateway.registerNode({
      agentId,
      instanceId,
      version,
      status: "online",
      displayName: agentId === DEVELOPMENT_AGENT_ID ? "Riziro 开发版" : "Riziro 稳定版",
      endpoint: { transport: "local-http", address: server.address },
      capabilities: CAPABILITIES,
      workspaceBindings: [],
      maxConcurrency: 1,
      policy: { allowDelegation: true, maxDelegationDepth: 2 },
      registeredAt: startedAt,
      lastHeartbeatAt: startedAt,
    });
    const beat = () => nodes.heartbeat(agentId, instanceId, Date.now());
    const heartbeat = setInterval(beat, NODE_HEARTBEAT_INTERVAL_MS).unref();
    console.info(`[DozerOdedid] 节点 ${agentId}（${instanceId}）已启动，监听 http://${server.address}`);
    return {
      address: server.address,
      cancelTasksOf: (clientName, which) => gateway.cancelTasksOf(clientName, agentId, which),
      async close() {
        clearInterval(heartbeat);
        // First, so that the tasks that end now are known as interrupted and not as failed.
        nodes.deregister(agentId, instanceId);
        executor.stopAll();
        await server.close();
        await store.close();
      },
    };
  }

  /** Gives the address; nothing when the service is off. */
  const start = () =>
    changes.run("service", async () => {
      if (running) return running.address;
      const config = configFile.load();
      failure = undefined;
      if (!config.isEnabled) {
        console.info("[DozerOdedid] 未启用（设置 RIZIRO_AGENT_FABRIC=1 或 agent-fabric.json enabled=true）");
        return undefined;
      }
      try {
        running = await open(config);
      } catch (error) {
        failure = errorCode(error) === "EADDRINUSE" ? `端口 ${config.port} 已被其他程序占用` : diskReason(error);
        throw new Error(`[DozerOdedid] 服务未能启动：${failure}`, { cause: error });
      }
      return running.address;
    });

  const stop = () =>
    changes.run("service", async () => {
      const { close } = running ?? {};
      running = undefined;
      await close?.();
    });

  function state(): TaskServiceState {
    const { isEnabled, isForced } = configFile.load();
    return { isEnabled, isForced, address: running?.address, failure, agentId, clients: pairings.list() };
  }

  return {
    start,
    stop,
    registerHandlers(messages: PageMessages): void {
      messages.handle("task-service:get-state", state);
      messages.handle("task-service:set-enabled", async (_, isEnabled) => {
        configFile.setEnabled(isEnabled === true);
        // Why it does not start is part of the state.
        await (isEnabled === true ? start().catch((error: Error) => console.error(error.message)) : stop());
        return state();
      });
      messages.handle("task-service:pair-client", (_, name) => {
        const token = pairings.pair(name);
        return { ...state(), token };
      });
      messages.handle("task-service:let-client-write", (_, name, mayWrite) => {
        pairings.letWrite(name, mayWrite === true);
        if (mayWrite !== true) running?.cancelTasksOf(name, { onlyWriting: true });
        return state();
      });
      messages.handle("task-service:revoke-client", (_, name) => {
        pairings.revoke(name);
        running?.cancelTasksOf(name);
        return state();
      });
    },
  };
}
