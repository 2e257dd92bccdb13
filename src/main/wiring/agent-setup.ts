/*
 * Builds presets, memory, skills and the user profile, and registers the handlers of each with the
 * desktop's messages. The parts know each other only through the small ports passed in here:
 * presets take the sessions and are then connected back to them, while automations are connected
 * later by the caller. What each part can merge from packed data is added to the shared `carried`
 * lists, for documents and for workspace data. Changes are announced to the windows or the catalog
 * through callbacks.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import { rootPlaces } from "@riziro/storage/root";
import { createLate } from "@riziro/storage/work";
import { toPresetDraft, type PresetDraft } from "@riziro/shared/presets";
import { usableModels } from "@riziro/shared/providers";
import { turnServerKeys } from "@riziro/shared/secrets";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { createMemory } from "../agents/agent-setup/memory";
import { createPresets, createPresetTransfer } from "../agents/agent-setup/presets";
import type { AutomationsPort } from "../agents/agent-setup/presets/rebinding";
import { createSkills } from "../agents/agent-setup/skills";
import { createUserProfile } from "../application/user-profile";
import type { With } from "./areas";

/** The address goes into projects, so no key that people have written into it does. */
const addressOfChannel = ({ baseUrl, provider }: { baseUrl: string; provider: string }): string =>
  turnServerKeys({ url: baseUrl || provider }, () => "").url.replace(/\/*([?#].*)?$/, "");

/** What shapes an agent before it runs. */
export function wireAgentSetup(areas: With<"services" | "sessions">) {
  const { layout, catalogChanged, builtDirectory, core, desktop, settings, services, sessions } = areas;
  // Automations are built later than presets, since they need them. `connectAutomations`, returned
  // below, fills this place and has to be called before a preset operation reaches for them.
  const automations = createLate<AutomationsPort>("presets, automations");
  const presets = createPresets({
    globalPresetsPath: layout.agentPresetsPath,
    auditLogPath: layout.agentPresetAuditPath,
    migrationReportPath: layout.agentPresetMigrationPath,
    sessions,
    automations: {
      // Looked up at each call: taking the method out here would ask for automations before they
      // are connected.
      listAutomations: () => automations.get().listAutomations(),
      rebindAutomation: (...change) => automations.get().rebindAutomation(...change),
    },
    dialogs: desktop.dialogs,
    homeDir: homedir(),
    channels: {
      addressOf(id) {
        const channel = services.channels.store.find(id);
        // Trailing slashes, query and fragment are cut, so an address ending in "/v1/?a=b" ends in
        // "/v1". Without a base URL the provider's name takes its place.
        return channel && addressOfChannel(channel);
      },
      // The way back from `addressOf`. The given address is compared as it stands, so it must
      // already have that trimmed form. If several enabled channels offer the model there, the
      // first in the store's order wins.
      idAt: (address, modelId) =>
        services.channels.store
          .list()
          .find(
            (channel) =>
              channel.enabled &&
              addressOfChannel(channel) === address &&
              channel.models.some(({ id, enabled }) => enabled && id === modelId),
          )?.id,
    },
    canUseModel({ channelId, modelId }) {
      // Read at each call, so the answer follows the runtime chosen in the settings at that
      // moment.
      const runtime = normalizeAgentRuntime(settings.get().agentRuntime);
      const usable = usableModels(services.channels.store.find(channelId), runtime);
      // The comparison with `true` makes a missing list of usable models count as "no".
      return usable?.some(({ id }) => id === modelId) === true;
    },
    presetsChanged() {
      catalogChanged("presets");
      desktop.messages.sendToAll("agent:capabilities-changed");
    },
  });
  presets.registerHandlers(desktop.messages);
  /** Presets of a Core come out of files of this machine too, and are saved here. */
  function transferWithCore(window: DesktopWindow) {
    // Bound to the window that asked, so a transfer has to be made anew for each request.
    const ask = core.askPresent(window);
    // Stands in for the local presets: listing and creating go to the Core as requests, while
    // dialogs and the home folder remain those of this machine.
    const keeper = {
      listAll: (slug: string) => ask("agent:list-presets", slug),
      createIn: (slug: string, draft: PresetDraft) => ask("agent:create-preset", slug, draft),
      portable: toPresetDraft,
    };
    return createPresetTransfer(keeper, { dialogs: desktop.dialogs, homeDir: homedir() });
  }
  core.answerOnDesktop({
    "agent:export-presets": ({ window }, ...chosen) => transferWithCore(window).exportFrom(...chosen, window),
    "agent:import-presets": ({ window }, slug) => transferWithCore(window).importInto(slug, window),
  });
  // Closes the circle: presets were built with the sessions, so the sessions can learn of them
  // only now.
  sessions.connectPresets(presets);
  const memory = createMemory({
    globalMemoryDirectory: layout.globalMemoryDir,
    storageOf(slug) {
      const workspace = sessions.listWorkspaces().find((each) => each.slug === slug);
      // A slug without a workspace is an error here, so memory is never given an empty storage to
      // work with.
      if (!workspace) throw new Error(`Agent 工作区不存在: ${slug}`);
      return sessions.storageOf(workspace);
    },
    globalMemoryChanged: () =>
      desktop.messages.sendToAll("window:answers-outdated", [
        "agent:get-global-memory-summary",
        "agent:list-global-memory-files",
      ]),
  });
  memory.registerHandlers(desktop.messages);
  const skills = createSkills({
    layout,
    builtinDirectory: join(builtDirectory, "default-skills"),
    threadProgram: join(builtDirectory, "folder-state-thread.js"),
    sessions,
    dialogs: desktop.dialogs,
    skillsChanged: () => desktop.messages.sendToAll("agent:capabilities-changed"),
  });
  skills.registerHandlers(desktop.messages);
  const profile = createUserProfile({
    path: layout.userProfilePath,
    // Passed on without arguments, whatever the profile may hand over.
    changed: () => catalogChanged("user-profile"),
  });
  profile.registerHandlers(desktop.messages);
  // These lists are shared with other areas, so entries are added to them and the lists themselves
  // stay the same objects.
  areas.carried.documents.push(
    { place: rootPlaces.agentPresetsPath, merge: presets.merge },
    {
      place: rootPlaces.userProfilePath,
      packedAs: "auth/user-profile.json",
      replaces: profile.replaces,
      merge: profile.merge,
    },
    {
      place: rootPlaces.globalSkillsDir,
      isFolder: true,
      // The caller wants only to know whether anything came in: a list of two entries gives true,
      // an empty one false.
      merge: async (packed, context) => (await skills.mergeGlobal(packed as string, context)).length > 0,
    },
  );
  areas.carried.workspaceData.push(
    {
      label: "Skills",
      // Skills lie in a folder of their own inside the unpacked workspace, whereas presets below
      // get its root.
      merge: ({ slug }, unpacked, options) => skills.merge(slug, join(unpacked, "skills"), options),
    },
    {
      label: "工作区预设",
      async merge({ slug }, unpacked) {
        await presets.renewPacked(slug, unpacked);
        return []; // They come with the workspace's files.
      },
    },
  );
  return {
    presets,
    skills,
    memory,
    /** Automations run under presets, so none of those goes without them. */
    connectAutomations: automations.connect,
  };
}
