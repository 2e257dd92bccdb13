import type { SkillCardPatch, SkillManifest } from "@riziro/shared/messages";

/** One item of a list: in quotes, where it may hold anything and a quote is written twice, or up to the next comma. */
const ITEM = /"((?:[^"]|"")*)"\s*(?=[,，、;；\n]|$)|[^,，、;；\n]+/g;

const listText = (items: readonly string[] = []) =>
  items.map((item) => (/[",，、;；\n]/.test(item) ? `"${item.replaceAll('"', '""')}"` : item)).join("，");

function listIn(text: string): string[] {
  const items = Array.from(text.matchAll(ITEM), ([item, quoted]) => quoted?.replaceAll('""', '"') ?? item);
  return [...new Set(items.map((item) => item.trim()))].filter(Boolean);
}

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
  return {
    implicit: policy?.implicit !== false,
    keywords: listText(triggers.keywords),
    excludeKeywords: listText(triggers.excludeKeywords),
    tools: listText(dependencies.tools),
    mcpServers: listText(dependencies.mcpServers),
    commands: listText(dependencies.commands),
    toolGroups: dependencies.toolGroups ?? [],
  };
}

/** Only of the fields that it gets. Says nothing of what is as it would be without a card. */
export function cardPatchOf(form: Partial<CardForm>): SkillCardPatch {
  const list = (items?: readonly string[]) => (items?.length === 0 ? null : items);
  const items = (text?: string) => (text === undefined ? undefined : list(listIn(text)));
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
