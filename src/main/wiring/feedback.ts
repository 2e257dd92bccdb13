/*
 * Tells the page which addresses of the makers exist and sends the person's feedback to their
 * service.
 */
import { sendFeedback } from "../application/feedback";
import type { Areas } from "./areas";

export function wireFeedback({ desktop, addresses, services }: Areas): void {
  const { website, releasePage, service } = addresses;
  desktop.messages.handle("makers:get-pages", () => ({ website, releasePage, takesFeedback: service !== "" }));
  desktop.messages.handle("makers:send-feedback", (_, feedback) =>
    sendFeedback(feedback, {
      http: services.channels.http,
      async service() {
        // A session that cannot be read counts as none, so feedback then goes without an
        // accessToken instead of failing.
        const session = await services.account.session().catch(() => undefined);
        return service ? { address: service, ...(session && { accessToken: session.accessToken }) } : undefined;
      },
    }),
  );
}
