/*
 * Draws four small scenes of the app at work: an agent's task, a chat, a workspace's files and a
 * plan. Each is plain markup with fixed sample text inside the same window frame, without state,
 * handlers or calls to the host. The lists are mapped from arrays inside the components, so a
 * scene is changed by editing its data. Their texts serve as React keys and must differ within a
 * list.
 */
import {
  Bot,
  CalendarClock,
  CalendarDays,
  CircleCheck,
  FileSpreadsheet,
  FileText,
  Folder,
  ListTodo,
  Paperclip,
  SendHorizontal,
} from "lucide-react";
import type { ReactNode } from "react";
import { Spinner } from "../../ui/spinner";

/** A small window with a scene from Riziro in it. A picture: nothing in it can be used. */
function DemoWindow({ label, children }: { label: string; children: ReactNode }) {
  // Hidden from screen readers as a whole, since its texts would otherwise be read as if they were
  // real tasks and messages. For that reason nothing that takes the focus belongs among the
  // children. The three dots have no meaning of their own and are keyed by their place.
  return (
    <div aria-hidden className="w-full max-w-110 overflow-hidden rounded-lg bg-popover text-control shadow-floating">
      <div className="flex items-center gap-1.5 border-b border-border px-3 py-2">
        {[0, 1, 2].map((dot) => (
          <span key={dot} className="size-2 rounded-full bg-muted" />
        ))}
        <span className="ml-auto font-mono text-caption text-muted-foreground">{label}</span>
      </div>
      <div className="flex flex-col gap-3 p-4">{children}</div>
    </div>
  );
}

/**
 * What the person says, shared by the agent and chat scenes. Its self-end puts it on the right
 * only because the window lays out its children in a flex column.
 */
const bubble = "max-w-[85%] self-end rounded-lg bg-muted px-3 py-2";

/**
 * Shows a task under way: the request, then the steps it was split into.
 */
export function AgentDemo() {
  // The last entry is drawn as still running and those before it as done. With three steps, places
  // 0 and 1 get a check and place 2 the spinner, so a step added at the end takes over the
  // spinner.
  const steps = ["读取 销售.xlsx", "汇总 3 个季度、12 个区域", "找出下滑原因并写成报告"];
  return (
    <DemoWindow label="AGENT">
      <p className={bubble}>分析 @销售.xlsx，找出下滑原因，写成报告</p>
      <ul className="flex flex-col gap-2 rounded-md border border-border p-3">
        {steps.map((step, place) => (
          <li key={step} className="flex items-center gap-2">
            <span className="flex shrink-0 *:size-4">
              {place < steps.length - 1 ? <CircleCheck className="text-success" /> : <Spinner />}
            </span>
            {step}
          </li>
        ))}
      </ul>
    </DemoWindow>
  );
}

/**
 * The message field at the bottom is made of a span and two icons, not of a real input, which
 * could be reached by Tab even inside a hidden window.
 */
export function ChatDemo() {
  return (
    <DemoWindow label="CHAT">
      <p className={bubble}>把这段话改成给客户看的正式邮件</p>
      <div className="flex gap-2.5">
        <span className="grid size-6 shrink-0 place-items-center rounded-md bg-primary-soft text-primary *:size-4">
          <Bot />
        </span>
        <div className="flex flex-col gap-1">
          <p>好的。我保留了事实，把语气调整为对客户的书面表达，并补了一句明确的下一步：</p>
          <p>「如您方便，本周三前回复即可，我们会同步排期。」</p>
        </div>
      </div>
      <div className="flex items-center gap-2 rounded-md border border-line bg-field px-3 py-2 text-muted-foreground *:[svg]:size-4">
        <span className="flex-1">继续追问，或粘贴一段新的内容</span>
        <Paperclip />
        <SendHorizontal />
      </div>
    </DemoWindow>
  );
}

/**
 * Shows a short file list with one entry picked out.
 */
export function WorkspaceDemo() {
  // Entries without isActive leave it undefined, which gives them no highlight. The type of the
  // field is inferred from the one entry that has it.
  const entries = [
    { name: "销售.xlsx", Icon: FileSpreadsheet, isActive: true },
    { name: "季度总结.md", Icon: FileText },
    { name: "assets", Icon: Folder },
  ];
  return (
    <DemoWindow label="WORKSPACE">
      <ul className="flex flex-col gap-0.5">
        {entries.map(({ name, Icon, isActive }) => (
          <li
            key={name}
            className={`flex items-center gap-2 rounded-md px-2 py-1.5 ${isActive ? "bg-primary-soft text-primary" : ""}`}
          >
            <Icon className="size-4 shrink-0" />
            {name}
          </li>
        ))}
      </ul>
    </DemoWindow>
  );
}

export function PlanningDemo() {
  // isAutomatic marks what runs by itself and gives it the violet look; the other entries get the
  // plain border.
  const entries = [
    { name: "把合同发给王芳", when: "今天", Icon: ListTodo },
    { name: "产品评审", when: "周三 10:00", Icon: CalendarDays },
    { name: "整理上周进展", when: "每周一 09:00", Icon: CalendarClock, isAutomatic: true },
  ];
  return (
    <DemoWindow label="PLANNING">
      <ul className="flex flex-col gap-2">
        {entries.map(({ name, when, Icon, isAutomatic }) => (
          <li
            key={name}
            className={`flex items-center gap-2 rounded-md border px-3 py-2 ${isAutomatic ? "border-violet bg-violet-soft text-violet" : "border-border"}`}
          >
            <Icon className="size-4 shrink-0" />
            <span className="flex-1">{name}</span>
            <span className="text-caption tabular-nums opacity-80">{when}</span>
          </li>
        ))}
      </ul>
      <p className="flex items-center gap-2 text-caption text-muted-foreground">
        <CircleCheck className="size-4 text-success" />
        上周进展已整理好，写在会话里
      </p>
    </DemoWindow>
  );
}
