/** Sites that leave the login to the browser: routers, storage at home, sites that are not public yet. */
import type { WebPage } from "@riziro/desktop";
import type { Protocol } from "devtools-protocol";
import type { Answer, Question } from "./dialogs";

/** The browser keeps what was right, and asks no more for that site as long as it runs. */
export function followLogins(page: WebPage, ask: (question: Question) => void): void {
  let pageOrigin: string | undefined;
  /** Several parts of a page ask for the same login at once. */
  const waiting = new Map<string, ((given: Answer) => void)[]>();
  /** Requests whose login was not right. */
  const answered = new Set<string>();

  function hear({ requestId, resourceType, authChallenge }: Protocol.Fetch.AuthRequiredEvent, sessionId = ""): void {
    const { source, origin, realm } = authChallenge;
    // The only one that the browser knows is ours, and has its login from us.
    if (source === "Proxy") return;
    const answer = ({ accept, login }: Answer) => {
      if (accept) answered.add(requestId);
      page.sessionOf(sessionId).tell("Fetch.continueWithAuth", {
        requestId,
        authChallengeResponse:
          accept && login ? { response: "ProvideCredentials", ...login } : { response: "CancelAuth" },
      });
    };
    // A picture of another site does not get the person's password.
    if (resourceType !== "Document" && origin !== pageOrigin) return answer({ accept: false });
    const place = `${origin} ${realm}`;
    const others = waiting.get(place);
    if (others) return void others.push(answer);
    waiting.set(place, [answer]);
    ask({
      dialog: {
        type: "login",
        message: answered.has(requestId) ? "用户名或密码不对，请重新输入。" : "这个网站需要登录才能打开。",
        origin,
      },
      answer(given) {
        const answers = waiting.get(place) ?? [];
        waiting.delete(place);
        for (const each of answers) each(given);
      },
    });
  }

  page.onEvent(({ name, payload, sessionId }) => {
    if (name === "Fetch.authRequired") hear(payload, sessionId);
    if (name === "Page.frameNavigated" && !payload.frame.parentId) pageOrigin = URL.parse(payload.frame.url)?.origin;
  });
}
