/** A Skill's description is written for models, which know this sign. People read what it says. */
export const shownSkillDescription = (description: string): string =>
  description
    .replace(/\s*\bUse when\s*[:：]\s*/gi, " 适用于：")
    .replace(/不适用\s*:\s*/g, "不适用于：")
    .trim();
