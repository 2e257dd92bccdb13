/*
 * Holds the form for one MCP server, whether it belongs to a workspace or is global, and can test,
 * restart and save it. The fields are edited as text in one values object; the helpers from
 * server-values turn a stored entry into that text and back, and name what is wrong with it.
 * Testing uses the values as typed, while restarting concerns the stored server and needs them
 * unchanged. Saving is left to the parent's onSave and takes the last test result along. The
 * starting values are read once, so the parent must give the form a new key to show another
 * server.
 */
import type { McpServerTestResult, ShownMcpEntry } from "@riziro/shared/messages";
import { PlugZap, RotateCw } from "lucide-react";
import { useState, type FormEvent, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { isWindows } from "../../lib/platform";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useTestAnswer } from "../../lib/use-test-answer";
import { UnsavedEditsGuard } from "../../controls/unsaved-edits-guard";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Disclosure } from "../../ui/disclosure";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { Switch } from "../../ui/switch";
import { TestResult } from "../../ui/test-result";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";
import {
  emptyValues,
  faultIn,
  isComplete,
  STORED_VALUE,
  toMcpServerEntry,
  valuesOf,
  type ServerValues,
} from "./server-values";

export interface StoredServer {
  name: string;
  entry: ShownMcpEntry;
}

interface McpServerFormProps {
  /** Absent for a new one. */
  server?: StoredServer | undefined;
  /** Absent for a global one. */
  workspaceSlug?: string | undefined;
  /** Whatever else decides whether there is something to save. */
  hasOtherChanges?: boolean;
  /** Resolves when it is stored; the form says why not. */
  onSave(name: string, entry: ShownMcpEntry): Promise<void>;
  /** A test or a restart may have changed what is known of the server. */
  onTried?(): void;
  onCancel(): void;
  /** Stands above the fields. */
  children?: ReactNode;
}

/**
 * Used by both ways of saving, the button and the question on leaving, so that a failure reads the
 * same.
 */
const FAILURE = "MCP 服务器没能保存";

/**
 * The literal types kept by "as const" let the chosen value go straight into the form's type,
 * which also picks its text in the hints below.
 */
const TRANSPORTS = [
  { value: "stdio", label: "本地程序" },
  { value: "http", label: "HTTP" },
  { value: "sse", label: "SSE" },
] as const;

const HINTS = {
  stdio: "Riziro 启动这个程序，并通过它的标准输入输出通信。",
  http: "通过 Streamable HTTP 连接一个已经在运行的服务。",
  sse: "通过 SSE 连接一个已经在运行的服务。较新的服务大多使用 HTTP。",
};

/**
 * Added to a field's description only while its text contains the placeholder, so it goes away
 * once the last such value is replaced.
 */
const SECRET_HINT = `${STORED_VALUE} 表示已保存的值，不用改动。`;

export function McpServerForm({ server, workspaceSlug, hasOtherChanges = false, ...props }: McpServerFormProps) {
  // Kept for the life of the form as the base for comparison and for discarding. A server that is
  // loaded again meanwhile neither overwrites what was typed nor makes the form look changed.
  const [initial] = useState(() => (server ? valuesOf(server.name, server.entry) : emptyValues()));
  const [values, setValues] = useState(initial);
  /** The form stays in sight while its sheet leaves. */
  const [isStored, setIsStored] = useState(false);
  // Starts from the stored result, so a server that is opened and saved with only its switch
  // changed keeps its last test.
  const tested = useTestAnswer<McpServerTestResult>(server?.entry.lastTestResult);
  const testResult = tested.answer;
  const [restartResult, setRestartResult] = useState<{ ok: boolean; message: string }>();
  // Compares with the start instead of noting that something was typed: changing "db" to "dbx" and
  // back leaves nothing to save.
  const isChanged = Object.entries(values).some(([field, value]) => value !== initial[field as keyof ServerValues]);
  // Testing, restarting and saving use this trimmed name, while the field keeps what was typed.
  const name = values.name.trim();

  // Every field goes through here, so that a test result cannot outlive the values it belongs to.
  // Switching the server on or off does not change what was tested, and keeps the result.
  function change(changes: Partial<ServerValues>): void {
    setValues((before) => ({ ...before, ...changes }));
    // The last test was about a server with other values.
    if (!("enabled" in changes)) tested.forget();
  }

  // Builds the entry from the current values, or throws the first fault as a message for the user.
  // Both testing and saving call it before they reach the desktop API, so faulty text is not sent.
  function entryWith(result?: McpServerTestResult): ShownMcpEntry {
    const fault = faultIn(values);
    if (fault) throw new Error(fault);
    return toMcpServerEntry(values, server?.entry, result);
  }

  const test = useAction("测试失败", async () => {
    // Built outside of the question below, so a fault in the text is reported as a failed action
    // and not as an answer about the server.
    const entry = entryWith();
    // A rejected call is turned into an unsuccessful result. It therefore shows up where other
    // test results do, and the step after it still runs.
    await tested.ask(async () => {
      const result = await desktopAPI
        .testMcpServer(name, entry, workspaceSlug)
        .catch((error: unknown) => ({ success: false, message: failureText(error, "测试失败") }));
      return { ...result, timestamp: Date.now() };
    });
    props.onTried?.();
  });
  const restart = useAction("重启失败", async () => {
    // Takes away the earlier outcome first, so it is not mistaken for that of the restart now
    // under way.
    setRestartResult(undefined);
    // Only the name is sent, not the values of the form. That is why the button is disabled while
    // there are unsaved changes.
    const result = await desktopAPI
      .restartMcpServer(name, workspaceSlug)
      .catch((error: unknown) => ({ ok: false, message: failureText(error, "重启失败") }));
    setRestartResult(result);
    props.onTried?.();
  });

  // Saves the current values and rejects if that fails. The two callers report the failure in
  // their own way: the button through useAction, leaving through a toast.
  async function store(): Promise<void> {
    // A missing or failed test does not prevent saving, not even for an enabled server; it only
    // leaves a warning in the console.
    if (values.enabled && !testResult?.success) {
      console.warn("[MCP 表单] 保存了未验证的 MCP 服务器，运行时仍按 enabled 加载");
    }
    try {
      // entryWith runs before onSave is called, so a fault ends up in the catch below without
      // anything having been stored.
      await props.onSave(name, entryWith(testResult));
      setIsStored(true);
    } catch (error) {
      console.error("[MCP 表单] 保存失败:", error);
      // Needed by both callers: without it saveBeforeLeaving would answer true after a failure,
      // and the edits would be taken for stored.
      throw error;
    }
  }
  const save = useAction(FAILURE, store);
  // Answers whether the edits are now stored, and does not reject. Incomplete values give false
  // without a toast; a failed save shows one and gives false through the comma expression.
  async function saveBeforeLeaving(): Promise<boolean> {
    if (!isComplete(values)) return false;
    const failed = (error: unknown) => (toast.error(FAILURE, { description: failureText(error) }), false);
    return store().then(() => true, failed);
  }

  const isDirty = isChanged || hasOtherChanges;
  // A choice made outside of the fields, such as the workspaces of a global server, is enough to
  // allow saving.
  const canSave = isComplete(values) && isDirty;
  function submit(event: FormEvent): void {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (canSave && !test.isBusy) save.run();
  }

  // The props shared by the text fields. The switch and the transport are left out, since their
  // values are not free text. During a save the fields are read-only, so what is in sight is what
  // is being stored.
  const fieldOf = (field: Exclude<keyof ServerValues, "enabled" | "type">) => ({
    value: values[field],
    // The computed key passes on just this field, and change merges it into the latest values.
    onChange: (text: string) => change({ [field]: text }),
    readOnly: save.isBusy,
  });
  return (
    <form onSubmit={submit} className="flex min-h-0 flex-1 flex-col">
      <UnsavedEditsGuard
        isDirty={isDirty && !isStored}
        isSaving={save.isBusy}
        save={saveBeforeLeaving}
        discard={() => setValues(initial)}
      />
      <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto px-5 py-4">
        {props.children}
        <TextField
          {...fieldOf("name")}
          autoFocus={!server}
          label="名称"
          maxLength={64}
          disabled={server !== undefined}
          placeholder="例如 filesystem"
          description={
            server ? "要改名，请添加一个新的服务器。" : "Agent 用它称呼这个服务器，最好只用英文字母、数字和连字符。"
          }
        />
        <SegmentedChoice
          label="连接方式"
          description={HINTS[values.type]}
          options={TRANSPORTS}
          value={values.type}
          onChange={(type) => change({ type })}
          disabled={save.isBusy}
        />
        {values.type === "stdio" ? (
          <>
            <TextField
              {...fieldOf("command")}
              label="启动命令"
              placeholder="例如 npx"
              description="只填程序本身，参数写在下面。"
            />
            <TextArea
              {...fieldOf("args")}
              label="参数"
              minHeight={64}
              placeholder={`例如 -y, @modelcontextprotocol/server-filesystem, ${isWindows() ? "D:\\文档" : "/home/me/文档"}`}
              description={
                values.args.includes("，") ? "用英文逗号分隔。中文逗号“，”不会分开参数。" : "用英文逗号分隔。"
              }
            />
            <TextArea
              {...fieldOf("env")}
              label="环境变量"
              minHeight={64}
              placeholder="API_KEY=你的密钥"
              description={`每行一个，写成 名称=值。${values.env.includes(STORED_VALUE) ? SECRET_HINT : ""}`}
            />
            <TextField
              {...fieldOf("timeout")}
              label="启动超时"
              inputMode="numeric"
              placeholder="30"
              trailing="秒"
              description="首次启动要下载很久的服务器，可以调大。"
            />
          </>
        ) : (
          <>
            <TextField {...fieldOf("url")} label="服务地址" inputMode="url" placeholder="https://example.com/mcp" />
            <TextArea
              {...fieldOf("headers")}
              label="请求头"
              minHeight={64}
              placeholder="Authorization: Bearer 你的令牌"
              description={`每行一个，写成 名称: 值。${values.headers.includes(STORED_VALUE) ? SECRET_HINT : ""}`}
            />
          </>
        )}
        <label className="flex items-center justify-between gap-3 text-control font-medium">
          启用，让 Agent 使用它的工具
          <Switch
            aria-label="启用这个服务器"
            checked={values.enabled}
            disabled={save.isBusy}
            onChange={(enabled) => change({ enabled })}
          />
        </label>
      </div>
      {(testResult || restartResult) && (
        // Always in sight: whoever presses a button below looks here for what came of it.
        <div
          role="status"
          className="flex max-h-2/5 shrink-0 flex-col gap-2 overflow-y-auto border-t border-border px-5 py-3"
        >
          {testResult && <TestOutcome result={testResult} />}
          {restartResult && <TestResult success={restartResult.ok} message={restartResult.message} />}
        </div>
      )}
      <footer className="flex shrink-0 flex-wrap gap-2 border-t border-border px-5 py-3">
        <Button
          icon={<PlugZap />}
          isBusy={test.isBusy}
          disabled={!isComplete(values) || save.isBusy}
          onClick={() => test.run()}
        >
          {test.isBusy ? "测试中..." : "测试连接"}
        </Button>
        {server && workspaceSlug && (
          <Button
            icon={<RotateCw />}
            isBusy={restart.isBusy}
            disabled={isChanged}
            title={isChanged ? "先保存改动" : "关闭正在运行的连接，下次使用时重新启动"}
            onClick={() => restart.run()}
          >
            重启连接
          </Button>
        )}
        <span className="flex-1" />
        <Button disabled={save.isBusy} onClick={props.onCancel}>
          取消
        </Button>
        <Button type="submit" kind="primary" disabled={!canSave || test.isBusy} isBusy={save.isBusy}>
          {server ? "保存" : "添加"}
        </Button>
      </footer>
    </form>
  );
}

/**
 * Shows the message of a test and, if it reported tools, a list of them that can be unfolded. A
 * result without a tool list, such as that of a rejected call, counts as having none.
 */
function TestOutcome({ result: { success, message, tools = [] } }: { result: McpServerTestResult }) {
  return (
    <>
      <TestResult success={success} message={message} />
      {tools.length > 0 && (
        <Disclosure title="查看工具">
          <ul aria-label="工具" className="flex flex-wrap gap-1">
            {tools.map(({ name, readOnly }) => (
              <li key={name} className="max-w-full">
                <Badge>
                  {name}
                  {readOnly && "（只读）"}
                </Badge>
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </>
  );
}
