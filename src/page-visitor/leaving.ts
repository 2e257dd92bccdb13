/** Pages know that somebody may stay after this event: it also comes before a download. */
export function asksWhoLeaves(): boolean {
  const event = document.createEvent("BeforeUnloadEvent");
  event.initEvent("beforeunload", false, true);
  window.dispatchEvent(event);
  return event.defaultPrevented || Boolean(event.returnValue);
}
