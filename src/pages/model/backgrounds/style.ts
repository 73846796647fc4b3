import { type CSSProperties, useEffect, useMemo } from 'react'
import { type Background, builtinBackground } from './builtin.ts'
import { type BackgroundChoice, backgroundBlur, backgroundDim, customBackgroundId } from './choice.ts'
import { customPicture, loadCustomBackground, useBackgroundsVersion } from './pictures.ts'
import './backgrounds.css'

export function backgroundCss(choice: BackgroundChoice): Background | undefined {
  const pictureId = customBackgroundId(choice)
  if (!pictureId) return choice ? builtinBackground(choice) : undefined
  const url = customPicture(pictureId)
  return url ? { image: `url("${url}")`, size: 'cover', repeat: 'no-repeat' } : undefined
}

/** Style variables for an element of class `backdrop`; none without a background. */
export function useBackgroundStyle(choice: BackgroundChoice, dim?: number, blur?: number): CSSProperties | undefined {
  const version = useBackgroundsVersion()

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version may have emptied the cache
  useEffect(() => {
    const pictureId = customBackgroundId(choice)
    if (pictureId) loadCustomBackground(pictureId)
  }, [choice, version])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that a picture arrived
  return useMemo(() => {
    const css = backgroundCss(choice)
    if (!css) return undefined
    const blurPx = backgroundBlur(choice, blur)
    return {
      '--bg-image': css.image,
      '--bg-size': css.size,
      '--bg-repeat': css.repeat,
      '--bg-dots': 'none',
      '--bg-dim': backgroundDim(choice, dim),
      '--bg-filter': blurPx > 0 ? `blur(${blurPx}px)` : 'none',
      '--bg-scale': blurPx > 0 ? 'scale(1.05)' : 'none',
    } as CSSProperties
  }, [choice, dim, blur, version])
}
