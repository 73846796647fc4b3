import { clamp } from '#shared/base'
import type { AppSettings } from '#shared/programs/settings'
import type { Workspace } from '#shared/window/state'
import { builtinBackground } from './builtin.ts'

/** "none", the id of a built-in background, or "custom:" and the id of an own picture; absent inherits. */
export type BackgroundChoice = string | undefined

export const BACKGROUND_NONE = 'none'
const CUSTOM = 'custom:'

const isCustomBackground = (choice: BackgroundChoice): boolean => !!choice?.startsWith(CUSTOM)

export const customBackgroundId = (choice: BackgroundChoice): string =>
  isCustomBackground(choice) ? choice!.slice(CUSTOM.length) : ''

export const customBackground = (pictureId: string): string => CUSTOM + pictureId

export const resolveBackground = (
  workspace: Pick<Workspace, 'background'> | undefined,
  settings: Partial<Pick<AppSettings, 'backgroundId'>>,
): string => workspace?.background || settings.backgroundId || BACKGROUND_NONE

const DEFAULT_DIM = 0.55
const MAX_DIM = 0.9
/** On a brighter picture terminal text can't be read. */
const LEAST_PICTURE_DIM = 0.35
const MAX_BLUR_PX = 24

export function backgroundDim(choice: BackgroundChoice, dim: number | undefined): number {
  const wanted = Number.isFinite(dim) ? clamp(dim!, 0, MAX_DIM) : DEFAULT_DIM
  return isCustomBackground(choice) ? Math.max(LEAST_PICTURE_DIM, wanted) : wanted
}

export const backgroundBlur = (choice: BackgroundChoice, blur: number | undefined): number =>
  isCustomBackground(choice) && Number.isFinite(blur) ? clamp(blur!, 0, MAX_BLUR_PX) : 0

export function backgroundName(choice: BackgroundChoice, pictures: readonly { id: string; name: string }[]): string {
  if (!choice) return 'наследует'
  if (choice === BACKGROUND_NONE) return 'без фона'
  if (isCustomBackground(choice)) {
    return pictures.find(({ id }) => id === customBackgroundId(choice))?.name ?? 'своя картинка'
  }
  return builtinBackground(choice)?.name ?? choice
}
