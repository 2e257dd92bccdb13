/** What the host asks of a page while a session moves between windows. */
export interface WindowMoveRequest {
  /** Names this one request; the page's answer carries it back. */
  handoffId: string;
}
