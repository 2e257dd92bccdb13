/*
 * Renders the menu from which a session gets its preset, along with a compact view switch and a
 * way to the page that manages presets. The list, the current preset and the failure state come
 * from the session-presets hook, and opening the menu reloads them. Options are identified by a
 * key built from the preset's reference, which is turned back into a preset when one is chosen.
 * The host then rebinds the session, and a message reports the change along with any new
 * permission mode.
 */
import { PERMISSION_MODE_LABELS } from "@riziro/shared/permissions";
import { presetIdentity, presetReferenceTo, type AgentPreset } from "@riziro/shared/presets";
import { EFFORT_LEVEL_LABELS } from "@riziro/shared/reasoning";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtom, useStore } from "jotai";
import { BriefcaseBusiness, TriangleAlert } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { remembered } from "../../../lib/remembered";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { activeMainViewAtom, capabilityDomainAtom } from "../../../state";
import { showAgentSession } from "../../../state/agents";
import { Switch } from "../../../ui/switch";
import { ToolChip } from "../../composer/toolbar/tool-chip";
import { ChoiceTool } from "./choice-tool";
import type { SessionPresets } from "./session-presets";

/**
 * Kept as a number: 1 hides the descriptions, 0 shows them. The switch converts its boolean with
 * Number before storing.
 */
const compactAtom = remembered<number>("riziro-preset-selector-compact", 0);

/**
 * Marks that don't apply are dropped before joining, so a preset that is not built in and has
 * neither effort nor mode gives an empty note.
 */
const marksOf = ({ isBuiltin, effort, permissionMode }: AgentPreset) =>
  [
    isBuiltin && "内置",
    effort && `强度·${EFFORT_LEVEL_LABELS[effort]}`,
    permissionMode && `权限·${PERMISSION_MODE_LABELS[permissionMode]}`,
  ]
    .filter(Boolean)
    .join("\u2003");

interface PresetSelectorProps {
  session: AgentSessionRecord;
  presets: SessionPresets;
  onChosen(): void;
}

/** The way of working that a session's next turn has. */
export function PresetSelector({ session, presets, onChosen }: PresetSelectorProps) {
  const store = useStore();
  const [compact, setCompact] = useAtom(compactAtom);
  const { slug, visible, current, hasFailed } = presets;
  // The key includes more than the preset's id because it comes from the whole reference.
  // findCurrentPreset compares the same identity, so the two must keep using the same helpers.
  const keyOf = (preset: AgentPreset) => presetIdentity(presetReferenceTo(preset, slug));

  const change = useAction("切换预设失败", async (key: string) => {
    // Both assertions rest on the key having come from the options below, which are built from the
    // same visible list.
    const preset = visible!.find((each) => keyOf(each) === key)!;
    const reference = presetReferenceTo(preset, slug);
    const rebound = await desktopAPI.composer.agent.rebindPreset(session.id, reference, session.revision);
    showAgentSession(store, rebound);
    // A preset brings its own mode, which may ask less than that of the preset before it.
    const mode = rebound.permissionMode !== session.permissionMode && rebound.permissionMode;
    // `session` is still the record from before the rebind, so the comparison is between old and
    // new. From "auto" to "plan" the message is a warning that names the new mode; with an equal
    // or unset new mode it is a plain success.
    toast[mode ? "warning" : "success"](`已切换到「${preset.name}」`, {
      description: `将在下一轮消息中生效${mode ? `；权限模式已随预设改为「${PERMISSION_MODE_LABELS[mode]}」` : ""}`,
    });
  });

  // Failure goes first, even if an earlier list is still there. An undefined list means loading,
  // while a loaded list without a current preset reads 未知.
  const label = hasFailed ? "加载失败" : visible ? (current?.name ?? "未知") : "加载中";
  return (
    <ChoiceTool
      name="Agent 预设（岗位）"
      options={(visible ?? []).map((preset) => ({
        value: keyOf(preset),
        label: preset.name,
        note: marksOf(preset),
        description: compact ? undefined : preset.description,
        disabled: hasFailed,
      }))}
      value={current ? keyOf(current) : null}
      isFixed={change.isBusy}
      onOpen={presets.reload}
      onChange={change.run}
      onChosen={onChosen}
      aside={
        <label className="flex items-center gap-2">
          极简
          <Switch aria-label="极简" checked={compact === 1} onChange={(isOn) => setCompact(Number(isOn))} />
        </label>
      }
      management={{
        label: "管理工作区预设",
        // The domain is set before the view, so the page already has "presets" chosen when it
        // becomes active.
        open() {
          store.set(capabilityDomainAtom, "presets");
          store.set(activeMainViewAtom, "agent-skills");
        },
      }}
      trigger={
        <ToolChip
          icon={hasFailed ? <TriangleAlert className="text-warning" /> : <BriefcaseBusiness />}
          label={`预设：${label}`}
          tooltip={`预设 · ${label}`}
        >
          <span className={`one-line ${visible || hasFailed ? "" : "animate-appear-late"}`}>{label}</span>
        </ToolChip>
      }
    >
      {hasFailed ? (
        <p role="alert" className="text-danger">
          预设加载失败，请重新打开菜单重试
        </p>
      ) : (
        !visible?.length && <p role="status">{visible ? "当前工作区暂无可用预设" : "正在加载预设"}</p>
      )}
    </ChoiceTool>
  );
}
