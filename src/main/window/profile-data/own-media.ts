import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { createBackgrounds, createSounds, yeltoDir } from '#main/base/platform'
import { lazy } from '#main/base/subsystem'
import type { Shell } from '#main/window/shell'

/** The user's own sounds and background pictures. */
export function ownMediaRequests({ ui, broadcast }: Pick<Shell, 'ui' | 'broadcast'>) {
  const sounds = lazy(() => createSounds({ folder: yeltoDir(), dialogs: ui().desktop.dialogs }))
  const backgrounds = lazy(() => createBackgrounds({ folder: yeltoDir(), dialogs: ui().desktop.dialogs }))

  return {
    'sounds:list': () => sounds().listSounds(),
    'sounds:import': async ({ window }) => {
      const result = await sounds().importSound(window)
      if (result?.ok) broadcast('sounds:changed', null)
      return result
    },
    'sounds:data': (id) => sounds().readSoundData(id),
    'sounds:delete': async (id) => {
      await sounds().deleteSound(id)
      broadcast('sounds:changed', null)
    },

    'backgrounds:list': () => backgrounds().listBackgrounds(),
    'backgrounds:import': async ({ window }) => {
      const result = await backgrounds().importBackground(window)
      if (result?.ok) broadcast('backgrounds:changed', null)
      return result
    },
    'backgrounds:data': (id) => backgrounds().readBackgroundData(id),
    'backgrounds:thumb': (id) => backgrounds().readBackgroundThumb(id),
    'backgrounds:delete': async (id) => {
      await backgrounds().deleteBackground(id)
      broadcast('backgrounds:changed', null)
    },
  } satisfies Handlers<AppPage>
}
