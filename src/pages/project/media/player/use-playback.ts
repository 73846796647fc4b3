import { type RefObject, type SyntheticEvent, useEffect, useState } from 'react'
import { useMoment } from '#pages/kit/ui'
import { useWorkspaceVisible } from '#pages/model/panes'
import { clamp } from '#shared/base'
import { positions, used } from './positions.ts'
import { loadPrefs, nextSpeed, type PlayerPrefs, savePrefs } from './prefs.ts'

/** A file does not tell its frame rate. */
const FRAME = 1 / 30
const FLASH_MS = 700
/** So near to either end a position is not worth coming back to. */
const EDGE_S = 1

export interface MediaFacts {
  duration: number
  width?: number
  height?: number
}

export interface MediaPlayerHandle {
  toggle(): void
  seekBy(seconds: number): void
  seekFrac(fraction: number): void
  volumeBy(step: number): void
  mute(): void
  speedBy(direction: 1 | -1): void
  frame(direction: 1 | -1): void
  fullscreen(): void
  loop(): void
}

interface PlaybackOptions {
  path: string
  audio: boolean
  /** What goes to full screen. */
  box: RefObject<HTMLElement | null>
  media: RefObject<HTMLVideoElement | null>
  onFacts?(facts: MediaFacts): void
}

type MediaEvent = SyntheticEvent<HTMLVideoElement>

/** The browser's refusals need no message: the controls go on showing what is so. */
const refused = () => {}

function bufferedFraction({ buffered, duration }: HTMLMediaElement): number {
  return buffered.length > 0 && duration > 0 ? buffered.end(buffered.length - 1) / duration : 0
}

/** The state of one media element, what can be done with it, and the properties that keep the two in step. */
export function usePlayback({ path, audio, box, media, onFacts }: PlaybackOptions) {
  const [prefs, setPrefs] = useState(loadPrefs)
  const [state, setState] = useState({ playing: false, ended: false, loop: false, time: 0, duration: 0, buffered: 0 })
  const [seeking, setSeeking] = useState(false)
  const [flash, showFlash] = useMoment<string>(FLASH_MS)
  const visible = useWorkspaceVisible()
  const update = (fields: Partial<typeof state>) => setState((now) => ({ ...now, ...fields }))
  const prefer = (fields: Partial<PlayerPrefs>) => setPrefs((now) => ({ ...now, ...fields }))

  useEffect(() => {
    const { volume, muted, rate } = prefs
    // Loading a file sets the rate back to the default one.
    Object.assign(media.current!, { volume, muted, playbackRate: rate, defaultPlaybackRate: rate })
    savePrefs(prefs)
  }, [prefs, media])

  useEffect(() => {
    if (!visible) media.current!.pause()
  }, [visible, media])

  function seek(target: (element: HTMLMediaElement) => number) {
    const element = media.current!
    if (!Number.isFinite(element.duration)) return
    const time = clamp(target(element), 0, element.duration)
    element.currentTime = time
    update({ time, ended: false })
  }

  const handle: MediaPlayerHandle = {
    toggle() {
      const element = media.current!
      if (element.paused || element.ended) element.play().catch(refused)
      else element.pause()
    },
    seekBy(seconds) {
      seek(({ currentTime }) => currentTime + seconds)
      showFlash(`${seconds < 0 ? '−' : '+'}${Math.abs(seconds)} с`)
    },
    seekFrac: (fraction) => seek(({ duration }) => fraction * duration),
    volumeBy(step) {
      const percent = Math.round(clamp(prefs.volume + step, 0, 1) * 100)
      prefer({ volume: percent / 100, muted: false })
      showFlash(`Громкость ${percent}%`)
    },
    mute: () => prefer({ muted: !prefs.muted }),
    speedBy(direction) {
      const rate = nextSpeed(prefs.rate, direction)
      prefer({ rate })
      showFlash(`Скорость ×${rate}`)
    },
    frame(direction) {
      if (audio) return
      media.current!.pause()
      seek(({ currentTime }) => currentTime + direction * FRAME)
    },
    fullscreen() {
      const change = document.fullscreenElement ? document.exitFullscreen() : box.current?.requestFullscreen()
      change?.catch(refused)
    },
    loop: () => update({ loop: !state.loop }),
  }

  const events = {
    onLoadedMetadata({ currentTarget: element }: MediaEvent) {
      const { duration, videoWidth: width, videoHeight: height } = element
      const position = positions.get(path)
      if (position !== undefined && position < duration - EDGE_S) seek(() => position)
      update({ duration })
      onFacts?.({ duration, ...(!audio && { width, height }) })
    },
    // A recording may learn its length only while it is read.
    onDurationChange: ({ currentTarget: { duration } }: MediaEvent) => update({ duration }),
    onTimeUpdate({ currentTarget: element }: MediaEvent) {
      const { currentTime: time, duration, paused } = element
      if (!paused) used.set(path, Date.now())
      if (time > EDGE_S && time < duration - EDGE_S) positions.set(path, time)
      if (!seeking) update({ time, buffered: bufferedFraction(element) })
    },
    onProgress: ({ currentTarget }: MediaEvent) => update({ buffered: bufferedFraction(currentTarget) }),
    onPlay: () => update({ playing: true, ended: false }),
    onPause: () => update({ playing: false }),
    onEnded() {
      positions.set(path)
      update({ playing: false, ended: true })
    },
  }

  return { ...state, prefs, prefer, seeking, setSeeking, flash, handle, events }
}

export type Playback = ReturnType<typeof usePlayback>
