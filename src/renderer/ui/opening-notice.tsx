import { StatusNotice } from "./status-notice";

/** Stands in the place of what is being opened, and shows once the wait can be noticed. */
export const OpeningNotice = () => (
  <div className="animate-appear-late">
    <StatusNotice isLoading message="正在打开…" />
  </div>
);
