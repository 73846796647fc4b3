import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopWindow, Dialogs } from '#desktop'
import type { Result } from '#shared/base'
import { dataUrl, extensionOf } from '#shared/platform'
import type { SoundItem } from '#shared/project/media'
import { createMediaLibrary, type LibraryKind } from './media-library.ts'

const MIME: Record<string, string> = {
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/ogg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  webm: 'audio/webm',
}

const SOUNDS: LibraryKind = {
  idPrefix: 's',
  extensions: Object.keys(MIME),
  maxMiB: 8,
  dialogTitle: 'Выберите звук уведомления',
  filterName: 'Аудио',
  fallbackName: 'Звук',
}

/** The user's own finish sounds. */
export function createSounds({ folder, dialogs }: { folder: string; dialogs: Dialogs }) {
  const library = createMediaLibrary(join(folder, 'sounds'), SOUNDS, dialogs)

  return {
    listSounds: library.list,
    deleteSound: library.remove,

    async importSound(parent?: DesktopWindow): Promise<Result<{ sound: SoundItem }> | null> {
      const result = await library.add(async () => ({}), parent)
      return result?.ok ? { ok: true, sound: result.item } : result
    },

    async readSoundData(id: string): Promise<string | null> {
      try {
        const path = await library.find(id)
        if (!path || (await stat(path)).size > library.maxBytes) return null
        return dataUrl(MIME[extensionOf(path)] ?? 'audio/mpeg', await readFile(path))
      } catch {
        return null // its file is gone: the page plays nothing
      }
    },
  }
}
