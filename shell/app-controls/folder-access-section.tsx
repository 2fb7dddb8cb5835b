/*
 * Lists the folders that the app may use and lets the person add or remove them. The rows and the
 * add buttons work through one shared folder store, which is loaded when the section mounts and
 * again at each change of the runtime state. While the operating system asks its question, a line
 * with a cancel button takes the place of the last failure.
 */
import { Folder, Plus, X } from 'lucide-react'
import { useEffect } from 'react'
import type { FolderGrantView } from '../../host/core/records/source-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { runInBackground } from '../bridge/call-results.ts'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { StatusDot } from '../controls/status-dot.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { isListed, useHostFolderStore } from './host-folder-store.ts'
import { folderTone } from './status-labels.ts'
import { folderTexts } from './texts.ts'

/**
 * The row doesn't take itself away: it goes when the store adopts the list that the host returns
 * for the revocation. A failed one therefore leaves it standing.
 */
function FolderRow({ folder }: { folder: FolderGrantView }) {
  const revoke = useHostFolderStore((store) => store.revoke)
  return (
    <li className="flex items-center gap-2.5 py-2 pr-2.5 pl-4">
      <StatusDot tone={folderTone(folder)} />
      <span className="min-w-0 flex-1 truncate font-medium">{folder.label}</span>
      <span className="shrink-0 rounded-md bg-hover px-2 py-0.5 text-xs">
        {folderTexts.badge[folder.mode]}
      </span>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={folderTexts.remove(folder.label)}
        onClick={() => revoke(folder.id)}
      >
        <X size={16} aria-hidden />
      </Button>
    </li>
  )
}

/**
 * Cancelling only tells the host and touches no state here. The add that is still waiting gets its
 * answer from the host, and its end clears the flag that shows this line.
 */
function SystemQuestion() {
  return (
    <div className="flex items-center gap-3">
      <p role="status" className="flex-1 text-soft">
        {folderTexts.asking}
      </p>
      <Button
        variant="outline"
        size="sm"
        onClick={() => runInBackground(shellApi().hostFolderAccessCancel())}
      >
        {folderTexts.cancel}
      </Button>
    </div>
  )
}

export function FolderAccessSection() {
  const { folders, busy, asking, failure, refresh, add } = useHostFolderStore()
  useEffect(() => {
    // The promise can be dropped because refresh catches its own failures and shows them as a
    // toast.
    void refresh()
    // An app that starts anew loses the folders that have gone.
    return useShellUiStore.subscribe(({ runtimeStatus }, before) => {
      // The subscription hears each change of the UI store, so the states are compared: going from
      // 'starting' to 'live' loads the list, while another change during 'starting' doesn't.
      if (runtimeStatus.state !== before.runtimeStatus.state) void refresh()
    })
  }, [refresh])
  // The store may hold revoked folders too. Without this filter they would appear as rows, and the
  // text for an empty list would stay away.
  const listed = folders.filter(isListed)
  return (
    <section className="flex flex-col gap-2.5">
      <h3 className="flex items-center gap-2">
        <Folder size={16} aria-hidden />
        {folderTexts.heading}
      </h3>
      <div className="divide-y divide-line rounded-xl border border-line">
        {listed.length === 0 ? (
          <p className="px-4 py-3.5 text-soft">{folderTexts.none}</p>
        ) : (
          <ul className="divide-y divide-line">
            {listed.map((folder) => (
              <FolderRow key={folder.id} folder={folder} />
            ))}
          </ul>
        )}
        <div className="flex flex-col gap-3 p-4">
          <div className="flex flex-wrap gap-2">
            {(['read', 'write'] as const).map((mode) => (
              <Button key={mode} variant="outline" disabled={busy} onClick={() => add(mode)}>
                <Plus size={15} aria-hidden />
                {folderTexts.add[mode]}
              </Button>
            ))}
          </div>
          {asking ? <SystemQuestion /> : <Alert text={failure} />}
        </div>
      </div>
      <p className="text-[13px] text-soft">{folderTexts.note}</p>
    </section>
  )
}
