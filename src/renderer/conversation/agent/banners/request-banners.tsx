/*
 * Lists the requests that requestsInSight picks from a session's state, each in the banner for its
 * kind. It reads them from an atom, so the list follows as requests come and go.
 */
import type { PersonRequest, RequestKind, RequestOf } from "@riziro/shared/messages";
import { requestsInSight } from "@riziro/shared/permissions";
import { useAtomValue } from "jotai";
import type { ComponentType } from "react";
import { agentStateOf } from "../../../state/agents";
import { PermissionBanner } from "./permission-banner";
import { ExitPlanModeBanner } from "./plan-banner";
import { AskUserBanner } from "./question-banner";
import type { BannerProps } from "./use-answer";

/**
 * The mapped type asks for an entry for each RequestKind, so a new kind does not compile until it
 * has a banner.
 */
const banners: { readonly [Kind in RequestKind]: ComponentType<BannerProps<RequestOf<Kind>>> } = {
  permission: PermissionBanner,
  question: AskUserBanner,
  plan: ExitPlanModeBanner,
};

/** What a session's turn waits for: the oldest request of each kind. */
export function RequestBanners({ sessionId, onRequestStop }: { sessionId: string; onRequestStop(): void }) {
  const inSight = requestsInSight(useAtomValue(agentStateOf(sessionId).requests));
  if (inSight.length === 0) return null;
  return (
    // However long a request is, what it is about stays in sight.
    <div className="chat-column flex max-h-[max(60vh,20rem)] min-h-0 flex-col gap-2 pb-2">
      {inSight.map(({ request, waiting }) => {
        const Banner = banners[request.kind] as ComponentType<BannerProps<PersonRequest>>;
        // The key ties a banner to its request, so the next request of the same kind mounts a new
        // one and inherits no local state.
        return <Banner key={request.requestId} request={request} waiting={waiting} onRequestStop={onRequestStop} />;
      })}
    </div>
  );
}
