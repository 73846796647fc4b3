import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { Services } from '../services.ts'
import { text } from './arguments.ts'

/** The user's own sounds and background pictures. */
export function ownMediaRequests({ sounds, backgrounds, windows, pages }: Services) {
  return {
    'sounds:list': () => sounds.listSounds(),
    'sounds:import': async () => {
      const result = await sounds.importSound(windows.main())
      if (result?.ok) pages.broadcast('sounds:changed', null)
      return result
    },
    'sounds:data': ([id]) => sounds.readSoundData(text(id)),
    'sounds:delete': async ([id]) => {
      await sounds.deleteSound(text(id))
      pages.broadcast('sounds:changed', null)
    },

    'backgrounds:list': () => backgrounds.listBackgrounds(),
    'backgrounds:import': async () => {
      const result = await backgrounds.importBackground(windows.main())
      if (result?.ok) pages.broadcast('backgrounds:changed', null)
      return result
    },
    'backgrounds:data': ([id]) => backgrounds.readBackgroundData(text(id)),
    'backgrounds:thumb': ([id]) => backgrounds.readBackgroundThumb(text(id)),
    'backgrounds:delete': async ([id]) => {
      await backgrounds.deleteBackground(text(id))
      pages.broadcast('backgrounds:changed', null)
    },
  } satisfies Handlers<AppPage>
}
