import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useRef, useState, type RefObject } from "react";
import { flushSync } from "react-dom";
import { mentionNameOf, pendingChipsAtom, useSkillNames } from "../../../state/agents";
import type { ChipRules, TypedMention } from "../../composer/chip-rules";
import type { ComposerHandle } from "../../composer/composer";
import { MentionList, type MentionListHandle } from "./mention-list";

/** Gives a session's composer its chips: those that are typed, and those that other views send. Draw `list`. */
export function useChips(session: AgentSessionRecord, composer: RefObject<ComposerHandle | null>) {
  const store = useStore();
  const pending = useAtomValue(pendingChipsAtom);

  useEffect(() => {
    const own = store.get(pendingChipsAtom).filter(({ sessionId }) => sessionId === session.id);
    if (own.length === 0) return;
    store.set(pendingChipsAtom, (all) => all.filter((each) => !own.includes(each)));
    for (const each of own) {
      if ("chip" in each) composer.current?.insertChips([each.chip]);
      else composer.current?.exchangeQuote(each.before, each.selected);
    }
    if (own.some((each) => "chip" in each)) composer.current?.focus();
  }, [store, pending, session.id, composer]);

  return useTypedChips(session);
}

/** For any field in which the person writes to a session's agent. Draw `list`. */
export function useTypedChips(session: AgentSessionRecord) {
  const store = useStore();
  const [typed, setTyped] = useState<TypedMention>();
  const list = useRef<MentionListHandle>(null);
  useSkillNames(store, session.workspaceId);

  const rules: ChipRules = {
    labelOf: (mention) => mentionNameOf(store, mention),
    // The very next key must meet the list as it is now.
    onTyped: (next) => queueMicrotask(() => flushSync(() => setTyped(next))),
    onKey: (event) => list.current?.onKey(event) ?? false,
  };
  return { rules, list: typed && <MentionList key={typed.kind} ref={list} session={session} typed={typed} /> };
}
