/** What a new global memory holds. Agents see the index in every turn, and the person fills the rest in "我的画像". */
export const STARTER_FILES: Readonly<Record<string, string>> = {
  "MEMORY.md": `# 全局用户记忆

- \`user-profile.md\`：用户的背景、角色和长期目标
- \`preferences.md\`：稳定的偏好和工作方式
- \`inferences.md\`：由多次会话得出的推断，附日期和依据
- \`devices.md\`、\`servers.md\`：用户的设备和服务器
`,
  "user-profile.md": "# 用户背景\n",
  "preferences.md": "# 工作方式\n",
  "inferences.md": "# 推断\n",
  "devices.md": "# 设备\n",
  "servers.md": "# 服务器\n",
};
