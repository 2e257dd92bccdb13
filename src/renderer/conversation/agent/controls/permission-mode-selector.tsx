/*
 * Works out which permission mode applies to a session and renders the menu that changes it. The
 * two halves meet through props: the selector takes a finished mode and doesn't call
 * effectivePermissionMode itself. A choice goes to the host, and the record that comes back is put
 * into the shared store. The preset's mode is passed separately, so that the menu and tooltip can
 * name it beside the mode in force.
 */
import {
  DEFAULT_PERMISSION_MODE,
  resolveRunPermissionMode,
  stricterPermissionMode,
  type PermissionMode,
} from "@riziro/shared/permissions";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useStore } from "jotai";
import { ClipboardList, ShieldCheck, Zap } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { showAgentSession } from "../../../state/agents";
import { ToolChip } from "../../composer/toolbar/tool-chip";
import { ChoiceTool } from "./choice-tool";

const PERMISSION_MODE_OPTIONS = [
  { value: "auto", icon: <ShieldCheck />, label: "自动审批", description: "SDK 内置审批器自动判断，危险操作才需确认" },
  { value: "bypassPermissions", icon: <Zap />, label: "完全自动", description: "所有工具调用自动允许" },
  { value: "plan", icon: <ClipboardList />, label: "计划模式", description: "仅规划不执行，查看工具使用计划" },
] as const;

/**
 * The mode must be one of the three listed above. The assertion merely satisfies the type checker;
 * another value would give undefined, and taking its icon and label apart would throw.
 */
const optionOf = (mode: PermissionMode) => PERMISSION_MODE_OPTIONS.find(({ value }) => value === mode)!;

/** By the same rule as the host's. */
export function effectivePermissionMode(session: AgentSessionRecord, presetMode?: PermissionMode): PermissionMode {
  const { userPermissionMode, permissionMode } = resolveRunPermissionMode(session);
  // The preset's mode counts when the user has set none. With no user mode and a preset of "plan",
  // "plan" is weighed against the session's own mode; the default applies when that comparison
  // yields nothing.
  return stricterPermissionMode(userPermissionMode ?? presetMode, permissionMode) ?? DEFAULT_PERMISSION_MODE;
}

interface PermissionModeSelectorProps {
  session: AgentSessionRecord;
  mode: PermissionMode;
  presetMode: PermissionMode | undefined;
  onChosen(): void;
}

/** How much the agent may do without asking. A change holds at once, also for a turn that is running. */
export function PermissionModeSelector({ session, mode, presetMode, onChosen }: PermissionModeSelectorProps) {
  const store = useStore();
  const change = useAction("切换权限模式失败", async (chosen: PermissionMode) => {
    // The revision tells the host which state of the session this choice was made from.
    showAgentSession(store, await desktopAPI.composer.agent.updatePermissionMode(session.id, chosen, session.revision));
  });
  const { icon, label, description } = optionOf(mode);
  const presetNote = presetMode && `预设默认 · ${optionOf(presetMode).label}`;
  // Without a preset mode the note is undefined and filtered out, leaving three lines instead of
  // four with a gap.
  const tooltip = [label, description, presetNote, "点击选择模式"].filter(Boolean).join("\n");
  return (
    <ChoiceTool
      name="权限模式"
      options={PERMISSION_MODE_OPTIONS}
      value={mode}
      isFixed={change.isBusy}
      onChange={change.run}
      onChosen={onChosen}
      trigger={
        <ToolChip icon={icon} label={`${label}：${description}`} tooltip={tooltip}>
          {/* Beside other work the sign alone has to do. */}
          <span className={`one-line @max-[400px]:hidden ${mode === "plan" ? "text-primary" : ""}`}>{label}</span>
        </ToolChip>
      }
    >
      {presetNote}
    </ChoiceTool>
  );
}
