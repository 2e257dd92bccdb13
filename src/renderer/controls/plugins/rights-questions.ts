/** Why the person is to look at what a plugin may do. */
export const rightsQuestions = {
  new: "需要你的授权才能使用它要求的能力。",
  more: "新版本要求更多能力；在你同意之前，它只能做原来允许的事。",
  changed: "插件文件被改动过，授权已暂停。",
};
