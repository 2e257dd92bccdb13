import { BackupSection } from "./backup/backup-section";
import { DiskSection } from "./disk/disk-section";

/** Taking one's work along, and what it uses on the disk. */
export function DataTab() {
  return (
    <div className="flex flex-col gap-6">
      <BackupSection />
      <DiskSection />
    </div>
  );
}
