import type { SkillCardPatch, SkillManifest } from "@riziro/shared/messages";

/** The fields of a routing card that people edit. Lists are one text. */
export interface CardForm {
  /** Agents may use the Skill without being told to. */
  implicit: boolean;
  keywords: string;
  excludeKeywords: string;
  tools: string;
  mcpServers: string;
  commands: string;
  toolGroups: readonly string[];
}

export function cardFormOf({ policy, triggers = {}, dependencies = {} }: Partial<SkillManifest>): CardForm {
  const text = (items: readonly string[] = []) => items.join("，");
  return {
    implicit: policy?.implicit !== false,
    keywords: text(triggers.keywords),
    excludeKeywords: text(triggers.excludeKeywords),
    tools: text(dependencies.tools),
    mcpServers: text(dependencies.mcpServers),
    commands: text(dependencies.commands),
    toolGroups: dependencies.toolGroups ?? [],
  };
}

/** Only of the fields that it gets. Says nothing of what is as it would be without a card. */
export function cardPatchOf(form: Partial<CardForm>): SkillCardPatch {
  const list = (items?: readonly string[]) => (items?.length === 0 ? null : items);
  const wordsIn = (text: string) => [...new Set(text.split(/[,，、;；\n]/).map((item) => item.trim()))].filter(Boolean);
  const items = (text?: string) => (text === undefined ? undefined : list(wordsIn(text)));
  return {
    policy: { implicit: form.implicit ? null : form.implicit },
    triggers: { keywords: items(form.keywords), excludeKeywords: items(form.excludeKeywords) },
    dependencies: {
      tools: items(form.tools),
      mcpServers: items(form.mcpServers),
      commands: items(form.commands),
      toolGroups: list(form.toolGroups),
    },
  };
}
