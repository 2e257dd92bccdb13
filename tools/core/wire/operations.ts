/**
 * The operations of a Core, by the place where they are asked for: each with what it takes, in this order. What ends with a
 * question mark may be left out. What each word stands for is in `forms.ts`.
 */
export const operations = {
  /** Servers of tools, Skills and presets. */
  resource: `
    listGlobalMcpServers
    listWorkspaceGlobalMcpServers workspaceSlug
    saveGlobalMcpServer definition mode
    deleteGlobalMcpServer name
    getWorkspaceCapabilities workspaceSlug
    getWorkspaceMcpConfig workspaceSlug
    saveWorkspaceMcpConfig workspaceSlug config
    probeMcpServer name entry workspaceSlug?
    restartMcpServer name workspaceSlug?
    listMcpConnectionSnapshots
    getAllWorkspaceSkills workspaceSlug all
    getWorkspaceSkillsDir workspaceSlug
    createWorkspaceSkill workspaceSlug skillSlug name description content
    deleteWorkspaceSkill workspaceSlug skillSlug
    toggleWorkspaceSkill workspaceSlug skillSlug enabled sourceSkillId?
    getOtherWorkspaceSkills currentSlug
    getDefaultSkillSlugs
    importSkillFromWorkspace targetSlug sourceSlug skillSlug
    updateSkillFromSource targetSlug skillSlug
    readWorkspaceSkillContent workspaceSlug skillSlug
    writeWorkspaceSkillContent workspaceSlug skillSlug content
    readWorkspaceSkillCard workspaceSlug skillSlug
    writeWorkspaceSkillCard workspaceSlug skillSlug patch
    resolveSkillCardReminder target decision
    listSkillFiles workspaceSlug skillSlug
    readSkillFile workspaceSlug skillSlug relativePath
    writeSkillFile workspaceSlug skillSlug relativePath content
    createSkillEntry workspaceSlug skillSlug relativePath type
    deleteSkillEntry workspaceSlug skillSlug relativePath
    renameSkillEntry workspaceSlug skillSlug fromRelative toRelative
    promoteWorkspaceSkillToGlobal workspaceSlug skillSlug targetWorkspaceSlugs keepWorkspaceCopy
    listAgentPresets workspaceSlug includeInactiveGlobal?
    listGlobalAgentPresets
    getPresetReferenceReport reference
    copyPresetToWorkspace reference workspaceSlug name?
    promoteWorkspacePresetToGlobal workspaceSlug presetId targetWorkspaceSlugs keepWorkspaceCopy
    setDefaultPresetReference workspaceSlug reference
    enableGlobalPresetInWorkspace workspaceSlug reference
    disableGlobalPresetInWorkspace workspaceSlug reference
    setWorkspacePresetEnabled workspaceSlug presetId enabled
    rebindAndDisableGlobalPresetScope workspaceSlug source replacement?
    getDefaultPresetId workspaceSlug?
    setDefaultPresetId workspaceSlug presetId
    createAgentPreset anyWorkspace input
    copyAgentPreset workspaceSlug fromId name?
    updateAgentPreset anyWorkspace presetId updates
    deleteAgentPreset anyWorkspace presetId
    getOtherWorkspacePresets currentSlug
    importPresetFromWorkspace targetSlug sourceSlug presetId
    exportAgentPresets workspaceSlug presetIds
    importAgentPresets workspaceSlug
    globalSkill.list workspaceSlug?
    globalSkill.read skillId
    globalSkill.readCard skillId
    globalSkill.writeCard skillId patch
    globalSkill.readWorkspaceCopy workspaceSlug workspaceSkillId
    globalSkill.saveWorkspaceCopy workspaceSlug workspaceSkillId content
    globalSkill.save skillId content anyWorkspace scope?
    globalSkill.copyToUser skillId slug?
    globalSkill.createUser slug name description content importMarkdown?
    globalSkill.copyToWorkspace skillId workspaceSlug
    globalSkill.getDeleteBlockers skillId
    globalSkill.deleteUser skillId confirmationToken?
    globalSkill.setEnabled workspaceSlug skillId enabled
    globalSkill.restore workspaceSlug skillId
    globalSkill.getOverrides workspaceSlug
    listMasterSkills
    readMasterSkillContent slug
    saveMasterSkill slug content note?
    renameMasterSkillMeta slug patches
    listMasterSkillHistory slug
    rollbackMasterSkill slug snapshotId note?
    syncMasterSkillToWorkspaces slug targetWorkspaceSlugs options
    detectSkillConflict workspaceSlug skillSlug`,
  /** What it does with the person's data. */
  domain: `
    archivedCounts
    sessionNavigation sessionId
    sessionMessageSearch query
    sessionReferenceSearch search
    moveManagedSession input
    migrateChatToSession conversationId sessionId
    createHandoffSession input
    listVisualizations sessionId
    readVisualization sessionId id revision
    readVisualizationViewState sessionId id revision
    saveVisualizationViewState sessionId id revision state
    getWorkspaceMemorySummary workspaceSlug
    getWorkspaceProfileContent workspaceSlug
    saveWorkspaceProfileContent workspaceSlug content
    listWorkspaceAutoMemoryFiles workspaceSlug
    readWorkspaceAutoMemoryFile workspaceSlug relativePath
    writeWorkspaceAutoMemoryFile workspaceSlug relativePath content
    listWorkspaceMemoryArchiveFiles workspaceSlug
    readWorkspaceMemoryArchiveFile workspaceSlug relativePath
    writeWorkspaceMemoryArchiveFile workspaceSlug relativePath content
    searchWorkspaceMemoryArchive workspaceSlug query topK?
    getGlobalMemorySummary
    listGlobalMemoryFiles
    readGlobalMemoryFile relativePath
    writeGlobalMemoryFile relativePath content
    deleteGlobalMemoryFile relativePath
    searchGlobalMemory query topK?
    getWorktreeRepos workspaceSlug
    addWorktreeRepo workspaceSlug repo
    removeWorktreeRepo workspaceSlug repoPath
    storageOverview
    storageCompactionPreview
    storageCompactionApply
    storageGcPrepareDeletedChats
    storageGcPreview
    storageGcPurge revision confirmation`,
  chat: `
    chat:list-conversations includeArchived?
    chat:create-conversation title? modelId? channelId?
    chat:get-messages id
    chat:get-recent-messages id limit
    chat:update-title id title
    chat:auto-title input
    chat:regenerate-title id channelId? modelId?
    chat:update-conversation-model id modelId channelId
    chat:delete-conversation id
    chat:toggle-pin id
    chat:toggle-archive id
    chat:search-messages query
    chat:send-message question
    chat:submit-request question
    chat:request-status asked
    chat:stop-generation id runId
    chat:delete-message id messageId
    chat:get-branch id
    chat:get-branch-tree id
    chat:set-active-path id path
    chat:fork-branch-at id anchorId payload
    chat:get-message-content id messageId
    chat:update-context-dividers id dividers
    chat:save-attachment upload
    chat:read-attachment localPath
    chat:delete-attachment localPath
    chat:extract-attachment-text localPath
    chat:create-welcome-conversation
    chat_tools_list
    chat_tools_update_state toolId state
    chat_tools_update_credentials toolId credentials
    chat_tools_test toolId`,
  planning: `
    listTodos input?
    createTodo input
    startTodoAgent input
    updateTodo input
    deleteTodo id
    listCalendarEvents input?
    createCalendarEvent input
    updateCalendarEvent input
    deleteCalendarEvent id
    listPlanningGroups scope
    createPlanningGroup input
    updatePlanningGroup input
    deletePlanningGroup scope id
    listPlanningTags
    createPlanningTag input
    updatePlanningTag input
    deletePlanningTag id
    listActivePlanningReminders
    acknowledgePlanningReminder id
    snoozePlanningReminder id minutes`,
  goal: `
    start newGoal
    list
    history ofSession
    update goalPatch
    pause goal
    resume goal
    stop goal
    clear goal
    agent:goal-proposal-respond proposalId accepted`,
  automation: `
    list operation
    create change
    update change
    delete named
    run_now named
    feishu_destinations operation
    mirrors operation
    mirrors_retry operation
    mirror_inspect copy
    mirror_restore copy
    mirror_resolve copy
    outbox operation
    notification_retry named`,
  profile: `
    getUserProfile
    updateUserProfile updates
    getProfileAccessState
    setProfileAccessPassword password`,
  channel: `
    core-target:channels
    core-target:create-channel input
    core-target:update-channel id input
    core-target:delete-channel id
    core-target:fetch-models input
    core-target:test-channel input
    writeChannelOAuth login`,
  /** Agents, where they work, and their files. */
  session: `
    agent:stop sessionId runId?
    agent:get-session-activity sessionId
    agent:queue-message input
    agent:permission:respond response
    agent:ask-user:respond response
    agent:exit-plan-mode:respond response
    agent:update-session-permission-mode sessionId mode expectedRevision?
    agent:update-session-codex-fast-mode sessionId enabled
    agent:update-session-openai-thinking sessionId level
    agent:update-session-agent-effort sessionId effort?
    agent:update-session-agent-runtime sessionId runtime
    agent:get-task-output input
    agent:stop-task input
    agent:list-session-processes input
    agent:get-session-process-count sessionId
    agent:get-pi-harness-snapshot sessionId
    agent:continue-pi-harness-candidate sessionId taskId
    agent:list-sessions includeArchived?
    agent:get-session-meta id
    agent:create-successor-session sessionId
    agent:update-title id title
    agent:regenerate-title id channelId? modelId?
    agent:update-session-model id channelId modelId
    agent:delete-session id
    agent:toggle-pin id
    agent:toggle-archive id
    agent:confirm-working-done id
    agent:set-completion-state id
    agent:get-context-usage-snapshot id
    agent:get-turn-suggestion sessionId
    agent:clear-turn-suggestion sessionId
    agent:get-file-changes sessionId
    agent:get-earlier-file request
    agent:rewind-prepare input
    agent:rewind-refine input
    agent:rewind-execute input
    agent:rewind-undo input
    agent:rewind-recoveries sessionId
    git:get-unstaged-changes dirPath sessionPath? workspaceFilesPath? extraPaths? sessionId?
    git:revert-file input
    git:get-diff-contents input
    git:list-worktrees repoPath sessionId?
    git:get-worktree-changes worktreePath baseBranch? sessionId?
    file:write-text filePath content access? basedOn?
    file:search-candidate request
    agent:get-graph sessionId
    agent:get-graph-summary sessionId
    agent:run-retrospective sessionId
    agent:delete-workspace-memory-file workspaceSlug kind relativePath
    agent:resolve-memory-wikilink workspaceSlug name
    agent:get-memory-backlinks workspaceSlug currentAbsolutePath currentLinkName
    agent:rebind-session-preset-reference sessionId reference expectedRevision?
    agent:rebind-automation-preset-reference automationId reference
    agent:list-preset-audit
    agent:list-image-generations sessionId
    agent:retry-image-generation sessionId generationId
    agent:stop-image-retry sessionId generationId
    agent:get-session-path workspaceId sessionId
    agent:get-session-storage-path workspaceId sessionId
    agent:list-directory dirPath access?
    agent:delete-attached-file filePath access?
    agent:check-paths-type paths
    agent:search-workspace-files rootPath query limit additionalPaths? sessionPaths?
    agent:core-fs-overview
    agent:core-fs-list dirPath includeFiles
    agent:core-fs-probe dirPath
    agent:core-fs-plan input
    agent:core-fs-create-dir input
    agent:list-workspaces
    agent:create-workspace name
    agent:create-project-workspace input
    agent:open-project-workspace input
    agent:remove-project-workspace id
    agent:relocate-project-workspace input
    agent:get-project-status id
    agent:set-project-approval id claim approved
    agent:update-workspace id updates
    agent:reorder-workspaces orderedIds
    agent:get-workspace-heatmap-daily workspaceId
    agent:save-files-to-session input
    agent:save-files-to-workspace input
    agent:get-workspace-files-path workspaceSlug
    agent:attach-directory input
    agent:detach-directory input
    agent:attach-file input
    agent:detach-file input
    agent:attach-workspace-directory input
    agent:detach-workspace-directory input
    agent:attach-workspace-file input
    agent:detach-workspace-file input
    agent:get-workspace-directories workspaceSlug
    agent:get-workspace-attached-files workspaceSlug
    agent:get-pending-requests sessionId?
    native_snapshot sessionId
    fork sessionId forking
    graph_append sessionId graphEntry
    kill_session_process sessionId process`,
  history: `
    agent:resolve-message-payload id input`,
  workspace: `
    agent:delete-workspace id`,
} as const;

/**
 * Derived from the keys above, so a new place joins the type by being added to the table.
 * `index.ts` reads each block when it loads: it trims the lines and splits them at single spaces,
 * the first word being the operation and the rest its arguments by position. `probeMcpServer name
 * entry workspaceSlug?` becomes the key `resource probeMcpServer` with three words, and a call
 * with four arguments is refused. Keep one space between words, since a second would count as an
 * argument with an empty name, and keep the order, since arguments are matched by index.
 */
export type Place = keyof typeof operations;
