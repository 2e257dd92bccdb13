/*
 * Builds the service through which a phone reaches the same sessions and files as the windows. It
 * can be reached by a tunnel or by a relay, and both take their network access from the shared
 * channels. It starts after the app and is stopped in remote cleanup.
 */
import type { SharedWork } from "../outside/core/without-window/shared-work";
import { createPhone } from "../outside/phone";
import type { Areas } from "./areas";

/** The person's phone, which does what their windows do. */
export function wirePhone(areas: Areas, { shared }: { shared: SharedWork }): void {
  const { addresses, layout, secrets, settings, desktop, shell, startup, quit, services, files, environment } = areas;
  const phone = createPhone({
    layout,
    secrets,
    settings,
    files,
    ...shared,
    packageAddress: addresses.phonePackage,
    listChannels: services.channels.store.list,
    tellPerson: (title, body) =>
      void shell.tellPerson({ title, body, open: (window) => window.send("settings:show-connection", "kelvo") }),
    tunnel: {
      // Passed as a function, so the tunnel asks for the client when it needs it.
      http: () => services.channels.http,
      releases: addresses.tunnelReleases,
      startProcess: environment.processes.openScope().start,
      // Pages that hold an earlier answer about the tunnel are told to ask again.
      changed: () => desktop.messages.sendToAll("window:answers-outdated", ["remote:frp"]),
      copy: desktop.clipboard.writeText,
      askWhereToSave: (window, suggestedPath) =>
        desktop.dialogs.saveFile({
          window,
          title: "导出部署文件",
          suggestedPath,
          filters: [{ name: "ZIP", extensions: ["zip"] }],
        }),
    },
    relay: {
      address: addresses.relay,
      origin: URL.canParse(addresses.website) ? new URL(addresses.website).origin : "",
      openSocket: services.channels.http.openSocket,
      // Without an account session no ticket is requested, and the empty session value is returned
      // in its place.
      ticket: async () => (await services.account.session()) && services.account.relayTicket("desktop"),
      followAccount: services.account.follow,
    },
    environment: process.env,
  });
  // Counted as standby work only while the phone is being served, which is asked anew at each
  // call.
  areas.standby.push(() => (phone.isServing() ? ["手机的连接"] : []));
  phone.registerHandlers(desktop.messages);
  startup.push({ label: "startRemoteService", kind: "after-start", afterMs: 0, run: phone.start });
  quit.remoteCleanup.push({ label: "phone", run: phone.stop });
}
