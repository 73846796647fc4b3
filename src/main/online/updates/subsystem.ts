import { join } from 'node:path'
import { systemOpener } from '#desktop'
import { configuration, isPrimaryProfileInstance, isSoleInstance } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Shell } from '#main/window/shell'
import { platform } from '#shared/platform'
import { initUpdater, type Updater } from './updater.ts'

/** Looks for new releases, and installs one when the application quits. */
export function createUpdates({ userData, shell }: { userData: string; shell: Pick<Shell, 'ui'> }) {
  const { version, smoke, updateFeed, publisherKey } = configuration
  let updater: Updater | undefined

  function startUpdater() {
    if (smoke || !isPrimaryProfileInstance()) return
    const { desktop, windows } = shell.ui()
    updater = initUpdater({
      feedUrl: updateFeed,
      defaultFeed: '',
      installed: platform.canSelfUpdate(process.execPath, 'YeltoCode'),
      publisherKey,
      version,
      folder: join(userData, 'updates'),
      send: (event) => windows.main()?.page.send('updater:event', event),
      notify: (title, body) => desktop.notifications.show({ title, body, silent: false }),
      isSoleInstance,
      install: (installer) => void systemOpener.openPath(installer),
    })
  }

  return {
    start: [{ name: 'updater', needs: ['window'], run: startUpdater }],
    quit: { last: [{ name: 'updater', run: () => updater?.atQuit() }] },
  } satisfies Subsystem
}
