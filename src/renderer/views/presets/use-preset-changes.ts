/*
 * Carries out what can be done with listed presets: switching them on or off, setting or clearing
 * the default, deleting them, and moving their users to another preset. Disabling and deleting
 * first fetch a report of references, and blockers in it lead to the rebind question; enabling a
 * preset that has a rival leads to a question of its own. Each question is a piece of state with a
 * subject and an open flag, which the returned object turns into props for its dialog. Writes that
 * succeed bump the shared `capabilityRevisionAtom`.
 */
import type { PresetReferenceBlocker, PresetReferenceReport } from "@riziro/shared/messages";
import { presetReferenceTo, presetScopeOf, type AgentPreset, type PresetReference } from "@riziro/shared/presets";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom } from "../../state";
import { useTeamNote } from "../sharing";
import { isOn, keyOf, rivalOf } from "./preset-list";
import type { RebindRequest } from "./rebind-dialog";
import type { PresetsData } from "./use-presets";

/**
 * Closing clears only `isOpen`. The subject stays, so a dialog keeps its texts while it goes away.
 */
interface Question<Subject> {
  subject?: Subject;
  isOpen: boolean;
}

/** What can be done with presets from their list, and what has to be asked first. */
export function usePresetChanges(workspaceSlug: string | undefined, data: PresetsData) {
  // An empty place stands in until the data has come, so the functions below need no check for it.
  const shown = data.value ?? { presets: [], defaultId: "", damagedFiles: [] };
  const { presets } = shown;
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  const noteForTeam = useTeamNote(workspaceSlug);
  const changed = () => tellOthers((count) => count + 1);
  // A set, because several presets can be switching at the same time.
  const [busyKeys, setBusyKeys] = useState<ReadonlySet<string>>(new Set());
  const [rebinding, setRebinding] = useState<Question<RebindRequest>>({ isOpen: false });
  const [rivalry, setRivalry] = useState<Question<AgentPreset>>({ isOpen: false });
  const [removal, setRemoval] = useState<Question<AgentPreset>>({ isOpen: false });
  const isOwn = (preset: AgentPreset) => presetScopeOf(preset) === "workspace";
  const referenceOf = (preset: AgentPreset) => presetReferenceTo(preset, workspaceSlug);

  /** Null after a notice: then nothing may happen to the preset. */
  async function reportOn(preset: AgentPreset): Promise<PresetReferenceReport | null> {
    try {
      return await desktopAPI.getPresetReferenceReport(referenceOf(preset));
    } catch (error) {
      toast.error(failureText(error, "读取预设引用失败"));
      return null;
    }
  }
  // Finds the preset by object identity, so it has to be the very object from `presets`; a copy
  // would match nothing. It starts from the list that this render captured, which is why the
  // second call in `switchTo` still finds the original after the first has shown a changed copy.
  const showEnabled = (preset: AgentPreset, enabledInWorkspace: boolean) =>
    data.show({
      ...shown,
      presets: presets.map((other) => (other === preset ? { ...other, enabledInWorkspace } : other)),
    });

  // The scope picks the call: a preset of the workspace itself gets its flag set by id, any other
  // is enabled or disabled for this workspace by reference. Without a workspace nothing is stored.
  async function store(preset: AgentPreset, enabled: boolean): Promise<void> {
    if (workspaceSlug === undefined) return;
    const { enableGlobalPresetInWorkspace, disableGlobalPresetInWorkspace } = desktopAPI;
    if (isOwn(preset)) await desktopAPI.setWorkspacePresetEnabled(workspaceSlug, preset.id, enabled);
    else
      await (enabled ? enableGlobalPresetInWorkspace : disableGlobalPresetInWorkspace)(
        workspaceSlug,
        referenceOf(preset),
      );
  }

  // Shows the new state at once and stores it afterwards; if storing fails, the former state is
  // shown again. Errors end here in a notice, so callers need not wait for the promise or catch
  // anything.
  async function switchTo(preset: AgentPreset, enabled: boolean): Promise<void> {
    const key = keyOf(preset, workspaceSlug);
    const was = isOn(preset);
    setBusyKeys((keys) => new Set(keys).add(key));
    showEnabled(preset, enabled);
    try {
      await store(preset, enabled);
      changed();
      // Where a global one is offered stays on this computer.
      if (presetScopeOf(preset) !== "user-global") noteForTeam(preset.name, enabled);
    } catch (error) {
      showEnabled(preset, was);
      console.error("[预设设置] 切换预设生效状态失败:", error);
      toast.error(failureText(error, "切换预设生效状态失败"));
    } finally {
      // Takes out only its own key, and from the latest set, so a switch of another preset stays
      // busy.
      setBusyKeys((keys) => new Set([...keys].filter((other) => other !== key)));
    }
  }

  // Enabling stops at a rival and waits for the answer. Confirming then calls `switchTo` directly,
  // since a second pass through here would find the same rival and ask again.
  async function toggle(preset: AgentPreset, enabled: boolean): Promise<void> {
    if (workspaceSlug === undefined) return;
    if (enabled && rivalOf(presets, preset)) return setRivalry({ subject: preset, isOpen: true });
    if (!enabled) {
      const report = await reportOn(preset);
      if (!report) return;
      // Disabling concerns this workspace alone, so users in other workspaces do not hold it up.
      const isHere = ({ workspaceSlug: slug }: PresetReferenceBlocker) => slug === workspaceSlug;
      const blockers = report.blockers.filter(isHere);
      // Being the default is no obstacle by itself. With only that blocker the preset is switched
      // off directly; with the default and a session the dialog opens and lists both.
      if (blockers.some(({ reason }) => reason !== "workspace-default")) {
        const subject = {
          preset,
          reference: referenceOf(preset),
          report: { ...report, blockers },
          wish: "disable" as const,
        };
        return setRebinding({ subject, isOpen: true });
      }
    }
    await switchTo(preset, enabled);
  }

  // The question closes whether or not the deletion succeeds, but the revision is bumped only
  // after success.
  const removing = useAction("删除预设失败", async (preset: AgentPreset) => {
    try {
      await (isOwn(preset)
        ? desktopAPI.deleteAgentPreset(workspaceSlug!, preset.id)
        : desktopAPI.deleteGlobalAgentPreset(referenceOf(preset)));
      toast.success(`已删除预设：${preset.name}`);
      changed();
    } finally {
      setRemoval((asked) => ({ ...asked, isOpen: false }));
    }
  });

  // Users in all workspaces count here, unlike in `toggle`, because a deleted preset is gone for
  // each of them.
  async function askToRemove(preset: AgentPreset): Promise<void> {
    const report = await reportOn(preset);
    if (!report) return;
    // A workspace finds another default for a preset of its own.
    const blockers = report.blockers.filter(({ reason }) => !isOwn(preset) || reason !== "workspace-default");
    if (blockers.length === 0) return setRemoval({ subject: preset, isOpen: true });
    const subject = {
      preset,
      reference: referenceOf(preset),
      report: { ...report, blockers },
      wish: "delete" as const,
    };
    setRebinding({ subject, isOpen: true });
  }

  // Runs from the rebind dialog, whose request is the subject. Disabling a preset that is not the
  // workspace's own is a single call that also takes the replacement; the other cases move the
  // users first and then disable or delete.
  const rebind = useAction("改绑失败", async (replacement: PresetReference) => {
    const { preset, reference, report, wish } = rebinding.subject!;
    try {
      if (wish === "disable" && !isOwn(preset)) {
        // A wish to disable comes only from `toggle`, which returns early without a workspace, so
        // the slug is set.
        await desktopAPI.rebindAndDisableGlobalPresetScope(workspaceSlug!, reference, replacement);
      } else {
        // Must come before the steps below: if a move fails, the error skips them, and the preset
        // is still there for the users not yet moved.
        await moveUsers(report.blockers, replacement);
        if (wish === "disable") await store(preset, false);
        else if (isOwn(preset)) await desktopAPI.deleteAgentPreset(workspaceSlug!, preset.id);
        else await desktopAPI.deleteGlobalAgentPreset(reference);
      }
      toast.success(`已改绑，并${wish === "disable" ? "停用" : "删除"}预设：${preset.name}`);
      // Reached only after success, so a failed attempt leaves the dialog open for another.
      setRebinding((asked) => ({ ...asked, isOpen: false }));
    } finally {
      // Some users may have moved before a failure, so the revision is bumped in that case as
      // well.
      changed();
    }
  });

  const setDefault = useAction("设置默认预设失败", async (preset: AgentPreset) => {
    await desktopAPI.setDefaultAgentPresetReference(workspaceSlug!, referenceOf(preset));
    toast.success(`新会话将默认使用「${preset.name}」`);
    changed();
  });

  const clearDefault = useAction("取消默认预设失败", async () => {
    await desktopAPI.setDefaultAgentPreset(workspaceSlug!, "");
    toast.success("这个工作区不再有默认预设");
    changed();
  });

  const closed = <Subject>(asked: Question<Subject>): Question<Subject> => ({ ...asked, isOpen: false });
  return {
    changed,
    toggle: (preset: AgentPreset, enabled: boolean) => void toggle(preset, enabled),
    isBusy: (preset: AgentPreset) => busyKeys.has(keyOf(preset, workspaceSlug)),
    setDefault: setDefault.run,
    clearDefault: () => clearDefault.run(),
    remove: (preset: AgentPreset) => void askToRemove(preset),
    rebinding: {
      isOpen: rebinding.isOpen,
      request: rebinding.subject,
      isBusy: rebind.isBusy,
      onConfirm: rebind.run,
      onClose: () => setRebinding(closed),
    },
    rivalry: {
      isOpen: rivalry.isOpen,
      onCancel: () => setRivalry(closed),
      onConfirm() {
        setRivalry(closed);
        if (rivalry.subject) void switchTo(rivalry.subject, true);
      },
    },
    removal: {
      isOpen: removal.isOpen,
      title: `删除预设「${removal.subject?.name ?? ""}」？`,
      isBusy: removing.isBusy,
      onCancel: () => setRemoval(closed),
      onConfirm: () => removal.subject && removing.run(removal.subject),
    },
  };
}

/**
 * Follows the reason of each blocker to the call that fits its ids: workspace slugs for a default,
 * session ids or automation ids for the others.
 */
async function moveUsers(blockers: readonly PresetReferenceBlocker[], replacement: PresetReference): Promise<void> {
  const move: Record<PresetReferenceBlocker["reason"], (id: string) => Promise<unknown>> = {
    "workspace-default": (slug) => desktopAPI.setDefaultAgentPresetReference(slug, replacement),
    session: (id) => desktopAPI.rebindAgentSessionPresetReference(id, replacement),
    automation: (id) => desktopAPI.rebindAutomationPresetReference(id, replacement),
  };
  for (const { reason, objectIds } of blockers) {
    // One at a time; the first failure leaves the remaining users with the old preset.
    for (const id of objectIds) await move[reason](id);
  }
}
