import type { Socket } from "node:net";
import type { Message, MessageBus } from "dbus-native";
import type { Notice, NoticeEnd } from "../../runtime";

const service = "org.freedesktop.Notifications";
const address = { destination: service, interface: service, path: "/org/freedesktop/Notifications" };
/** A desktop without a notice service may try to start one for a long time. */
const answerLimit = { timeout: 3_000 };

/** The desktop's notice service on the session bus. There a notice bears Riziro's name, and not the browser's. */
export function createBusNotices() {
  const shown = new Map<number, (end: NoticeEnd) => void>();
  let connecting: Promise<MessageBus> | undefined;

  async function connect(): Promise<MessageBus> {
    const { default: dbus } = await import("dbus-native");
    const bus = dbus.sessionBus();
    const lose = () => {
      connecting = undefined;
      for (const end of shown.values()) end("closed");
      shown.clear();
    };
    bus.connection.on("error", lose).on("close", lose).on("message", hear);
    await bus.addMatch(`type='signal',sender='${service}',interface='${service}'`);
    // The connection ends with the host, and does not keep it alive.
    (bus.connection.stream as Socket).unref();
    return bus;
  }

  function hear({ interface: speaker, member, body }: Message): void {
    if (speaker !== service || (member !== "ActionInvoked" && member !== "NotificationClosed")) return;
    const id = Number(body?.[0]);
    shown.get(id)?.(member === "ActionInvoked" ? "clicked" : "closed");
    shown.delete(id);
  }

  return {
    /** Rejects when there is no such service. */
    async show({ title, body }: Notice, withdrawn?: AbortSignal): Promise<NoticeEnd> {
      const bus = await (connecting ??= connect());
      const abilities = await bus.invoke<string[]>({ ...address, member: "GetCapabilities" }, answerLimit);
      const text = abilities.includes("body-markup") ? withoutMarkup(body) : body;
      const hints = [["suppress-sound", ["b", true]]];
      const order = {
        ...address,
        member: "Notify",
        signature: "susssasa{sv}i",
        body: ["Riziro", 0, "", title, text, ["default", "打开"], hints, -1],
      };
      return new Promise((resolve, reject) => {
        // A click can arrive together with the notice's number, so nothing may come between them.
        bus.invoke(order, answerLimit, (error, id) => {
          if (error) return reject(error);
          shown.set(Number(id), resolve);
          const close = () => {
            const closing = { ...address, member: "CloseNotification", signature: "u", body: [id] };
            // The service tells that it has gone, unless it went before.
            if (shown.has(Number(id))) bus.invoke(closing, answerLimit, () => {});
          };
          if (withdrawn?.aborted) close();
          withdrawn?.addEventListener("abort", close);
        });
      });
    },
  };
}

/** The words may be a model's, and must not become a link or a picture. */
const withoutMarkup = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
