import { sizeText } from "@riziro/shared";
import { collectBlobRefs, type SDKMessage } from "@riziro/shared/agent-messages";
import { createContext, use, useEffect, useState } from "react";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { isPictureRef } from "../model/tool-calls";

/** Fetches the long texts of a stored message, which then comes anew among the messages. */
export const HydrateContext = createContext<(message: SDKMessage) => Promise<void>>(async () => {});

/** Pictures are fetched when their call is opened. */
const textRefsOf = (message: SDKMessage) => collectBlobRefs(message).filter((ref) => !isPictureRef(ref));

/** Stands in the place of a picture or an old result until the message has come anew with the whole of it. */
export function ResultFetcher({ message }: { message: SDKMessage }) {
  const hydrate = use(HydrateContext);
  const [hasFailed, setHasFailed] = useState(false);
  const isLost = hasFailed || message._unresolvedBlobs !== undefined;
  useEffect(() => {
    if (!isLost) hydrate(message).catch(() => setHasFailed(true));
  }, [hydrate, message, isLost]);
  const what = message._isAbridged ? "完整结果" : "图片";
  return <p className="py-1 text-caption text-muted-foreground">{isLost ? `${what}不可用` : `正在加载${what}…`}</p>;
}

/** Of very long texts the log holds only the beginnings. */
export function ExternalizedContentNotice({ messages }: { messages: readonly SDKMessage[] }) {
  const candidates = messages.filter((message) => message._riziroBlobs && textRefsOf(message).length > 0);
  const lost = messages.reduce((count, { _unresolvedBlobs }) => count + (_unresolvedBlobs?.length ?? 0), 0);
  return (candidates.length > 0 || lost > 0) && <LoadWholeLine candidates={candidates} lost={lost} />;
}

function LoadWholeLine({ candidates, lost }: { candidates: readonly SDKMessage[]; lost: number }) {
  const hydrate = use(HydrateContext);
  const [failed, setFailed] = useState(0);
  const load = useAction("没能加载全文", async () => {
    const outcomes = await Promise.allSettled(candidates.map(hydrate));
    setFailed(outcomes.filter(({ status }) => status === "rejected").length);
  });
  const refs = candidates.flatMap(textRefsOf);
  const bytes = refs.reduce((sum, ref) => sum + ref.bytes, 0);
  return (
    <p className="flex flex-wrap items-center gap-x-2 pt-1.5 text-caption text-muted-foreground">
      {refs.length > 0 && (
        <>
          有 {refs.length} 段内容较长（{sizeText(bytes)}），这里只显示开头
          <Button size="small" isBusy={load.isBusy} onClick={() => load.run()}>
            {load.isBusy ? "加载中…" : "加载全文"}
          </Button>
        </>
      )}
      {failed + lost > 0 && (
        <span className="text-danger">
          {failed + lost} 段原文不可用{lost > 0 && "；已显示可验证内容"}
        </span>
      )}
    </p>
  );
}
