import type { ProfileView } from '#shared/window/profiles'

/** The profile's sign: its emoji, else the first letter of its name. */
export function badge({ emoji, name }: Pick<ProfileView, 'emoji' | 'name'>): string {
  return emoji.trim() || [...name.trim()][0]?.toUpperCase() || '?'
}
