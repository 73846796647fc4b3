import { join } from 'node:path'
import { systemOpener } from '#desktop'
import { isPrimaryProfileInstance, isSoleInstance } from '#main/platform'
import { initUpdater } from '#main/shell'
import { platform } from '#shared/platform'
import { configuration } from './configuration.ts'
import { type Core, viewOf } from './core.ts'

const { version, smoke, updateFeed, publisherKey } = configuration

export function startUpdater(core: Core): void {
  if (smoke || !isPrimaryProfileInstance()) return
  const { desktop, shell } = viewOf(core)
  core.updater = initUpdater({
    feedUrl: updateFeed,
    defaultFeed: '',
    installed: platform.canSelfUpdate(process.execPath, 'YeltoCode'),
    publisherKey,
    version,
    folder: join(core.place.userData, 'updates'),
    send: (event) => shell.windows.main()?.page.send('updater:event', event),
    notify: (title, body) => desktop.notifications.show({ title, body, silent: false }),
    isSoleInstance,
    install: (installer) => void systemOpener.openPath(installer),
  })
}
