/*
 * Renders the part of the automation form that settles model, runtime, workspace, preset, session
 * and notification chat. It keeps no state of its own: the draft comes in, and every choice goes
 * out through onChange as a partial draft. Choices that depend on each other are changed together,
 * so a new workspace also empties preset and bound session, and a runtime that the channel does
 * not serve empties channel and model. While isBound is set, model, runtime and preset are
 * disabled. Presets are fetched from the host by workspace slug, whereas channels, workspaces and
 * sessions come from shared atoms.
 */
import { servedRuntimes } from "@riziro/shared/providers";
import { agentRuntimeLabel, RUNTIME_CHOICE, type AgentRuntime } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { useCallback } from "react";
import { dateText } from "../../../../lib/date-text";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useHostData } from "../../../../lib/use-host-data";
import { agentSessionsAtom, agentWorkspacesAtom } from "../../../../state/agents";
import { channelsAtom } from "../../../../state/channels/channel-list";
import { Checkbox } from "../../../../ui/checkbox";
import { Select } from "../../../../ui/select";
import type { AutomationDraft } from "./draft";
import { NotificationSelect } from "./notification-select";

interface ExecutionFieldsProps {
  draft: AutomationDraft;
  /** Model, runtime and preset are those of the session to which it is bound. */
  isBound: boolean;
  /**
   * Gets only the fields that change. Fields that must change together come in one call, so the
   * receiver has to merge the whole part at once.
   */
  onChange(part: Partial<AutomationDraft>): void;
}

/** Many sessions have the same title. */
const lastChange = dateText({ dateStyle: "medium", timeStyle: "short" });
const labelOf = (name: string, archived?: boolean) => (archived ? `${name}（已归档）` : name);
/**
 * A model id is only meaningful within its channel, so an option's value carries both. As JSON the
 * pair can be taken apart again whatever characters the ids contain: "c1" and "a/b" become
 * ["c1","a/b"].
 */
const keyOf = (channelId: string, modelId: string) => JSON.stringify([channelId, modelId]);

/** With what, where and as whom the agent works. */
export function ExecutionFields({ draft, isBound, onChange }: ExecutionFieldsProps) {
  const { channelId, modelId, agentRuntime, workspaceId, presetId, sessionMode, bindToSession, boundSessionId } = draft;
  const channels = useAtomValue(channelsAtom) ?? [];
  // What is chosen stays in the lists when it was put away: the task goes on with it.
  const workspaces = useAtomValue(agentWorkspacesAtom).filter(({ id, archived }) => !archived || id === workspaceId);
  // Only sessions of the chosen workspace can be targets, which is why a change of workspace must
  // also empty boundSessionId. An archived session is listed only while it is the bound one.
  const sessions = useAtomValue(agentSessionsAtom).filter(
    // What an agent has handed to another one ends with its own task.
    ({ id, workspaceId: its, archived, draft, sourceDelegationId }) =>
      its === workspaceId && (!archived || id === boundSessionId) && !draft && !sourceDelegationId,
  );
  // A model is offered only if it is enabled, its channel is enabled and that channel serves the
  // chosen runtime. The list therefore changes with agentRuntime. The channel's name is the
  // description, since two channels can offer models of the same name.
  const models = channels.flatMap((channel) =>
    channel.enabled && servedRuntimes(channel).includes(agentRuntime)
      ? channel.models.flatMap(({ id, name, enabled }) =>
          enabled ? [{ value: keyOf(channel.id, id), label: name || id, description: channel.name }] : [],
        )
      : [],
  );
  // Presets are looked up by slug, while the draft holds the workspace's id. Without a matching
  // workspace the slug stays empty and PresetSelect asks the host for nothing.
  const slug = workspaces.find(({ id }) => id === workspaceId)?.slug ?? "";
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Select
        label="模型"
        placeholder={(isBound && modelId) || "选择模型"}
        disabled={isBound}
        options={models}
        value={channelId ? keyOf(channelId, modelId) : null}
        onChange={(key) => {
          // Undoes keyOf, so the order of the two must stay channel first, then model.
          const [chosenChannel = "", chosenModel = ""] = JSON.parse(key) as string[];
          onChange({ channelId: chosenChannel, modelId: chosenModel });
        }}
      />
      <Select<AgentRuntime>
        label="内核"
        disabled={isBound}
        options={RUNTIME_CHOICE.map((value) => ({ value, label: agentRuntimeLabel(value) }))}
        value={agentRuntime}
        onChange={(next) => {
          // The chosen model survives a change of runtime only if its channel serves the new one
          // too. Otherwise, or if the channel is no longer in the list, channel and model are
          // emptied in the same call, and missingParts then reports the model as missing.
          const channel = channels.find(({ id }) => id === channelId);
          const isServed = channel && servedRuntimes(channel).includes(next);
          onChange({ agentRuntime: next, ...(!isServed && { channelId: "", modelId: "" }) });
        }}
      />
      <Select
        label="工作区"
        placeholder="选择工作区"
        options={workspaces.map(({ id, name, archived }) => ({ value: id, label: labelOf(name, archived) }))}
        value={workspaceId || null}
        onChange={(next) => onChange({ workspaceId: next, presetId: "", boundSessionId: "" })}
      />
      <PresetSelect
        workspaceSlug={slug}
        isFixed={isBound}
        value={presetId}
        onChange={(next) => onChange({ presetId: next })}
      />
      <div className="flex flex-col gap-3 sm:col-span-2">
        <Checkbox
          label="固定在一个会话里运行"
          description="它每次都接着那个会话做，模型、内核和预设也用它的；会话忙时排队。"
          checked={bindToSession}
          onChange={(checked) => onChange({ bindToSession: checked })}
        />
        {bindToSession ? (
          <Select
            label="目标会话"
            placeholder="选择会话"
            options={sessions.map(({ id, title, archived, updatedAt }) => ({
              value: id,
              label: labelOf(title, archived),
              description: `最后更新：${lastChange(updatedAt)}`,
            }))}
            value={boundSessionId || null}
            onChange={(next) => onChange({ boundSessionId: next })}
          />
        ) : (
          <Select<AutomationDraft["sessionMode"]>
            label="会话"
            options={[
              { value: "daily", label: "每天一个新会话" },
              { value: "reuse", label: "一直用同一个会话" },
            ]}
            value={sessionMode}
            onChange={(next) => onChange({ sessionMode: next })}
          />
        )}
      </div>
      <NotificationSelect
        targets={draft.notificationTargets}
        onChange={(notificationTargets) => onChange({ notificationTargets })}
      />
    </div>
  );
}

interface PresetSelectProps {
  /** Empty while no workspace is chosen. */
  workspaceSlug: string;
  isFixed: boolean;
  value: string;
  onChange(presetId: string): void;
}

function PresetSelect({ workspaceSlug, isFixed, value, onChange }: PresetSelectProps) {
  // The callback keeps its identity until the slug changes, so useHostData is not handed a new
  // loader on every render.
  const load = useCallback(async () => {
    if (!workspaceSlug) return { presets: [] };
    // Both requests run side by side, and if either fails the whole load fails.
    const [presets, usualId] = await Promise.all([
      desktopAPI.listAgentPresets(workspaceSlug),
      desktopAPI.getDefaultAgentPreset(workspaceSlug),
    ]);
    // The default is known only by id, so its name is looked up among the presets. If it is not
    // among them, the first option simply goes without a name.
    return { presets, usual: presets.find(({ id }) => id === usualId)?.name };
  }, [workspaceSlug]);
  // As long as there is no value, only the option for the workspace's default is shown.
  const { presets, usual } = useHostData("预设", load).value ?? { presets: [] };
  return (
    <Select
      label="预设"
      disabled={isFixed}
      options={[
        { value: "", label: `工作区的默认预设${usual ? `：${usual}` : ""}` },
        ...presets.map(({ id, name }) => ({ value: id, label: name })),
      ]}
      value={value}
      onChange={onChange}
    />
  );
}
