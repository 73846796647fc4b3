import { CUSTOM_SOUND, SOUND_OFF } from '#shared/programs/settings'
import { BUILTIN_SOUNDS } from './presets.ts'

export function soundName(choice: string | undefined, custom: readonly { id: string; name: string }[] = []): string {
  if (!choice) return 'наследует'
  if (choice === SOUND_OFF) return 'без звука'
  if (choice.startsWith(CUSTOM_SOUND)) {
    return custom.find(({ id }) => id === choice.slice(CUSTOM_SOUND.length))?.name ?? 'свой звук'
  }
  return BUILTIN_SOUNDS.find(({ id }) => id === choice)?.name ?? choice
}
