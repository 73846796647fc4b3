import { useEffect, useRef, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { viewerKind } from '#pages/kit/links'
import { IconButton, tip } from '#pages/kit/ui'
import type { MediaItem, PaneMedia } from '#shared/window/state'
import { mediaSrc } from './media-list.ts'
import { clock } from './player/clock.ts'

const MIDDLE_BUTTON = 1

/** The browser has no lazy loading for videos: the address is given once the thumbnail comes into view. */
function VideoFrame({ src, onError }: { src: string; onError(): void }) {
  const video = useRef<HTMLVideoElement>(null)
  const [seen, setSeen] = useState(false)
  const [duration, setDuration] = useState<number>()
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setSeen(true),
    )
    observer.observe(video.current!)
    return () => observer.disconnect()
  }, [])
  return (
    <>
      <video
        ref={video}
        src={seen ? src : undefined}
        preload="metadata"
        muted
        onLoadedMetadata={({ currentTarget }) => {
          setDuration(currentTarget.duration)
          // The first frame is often black.
          currentTarget.currentTime = Math.min(1, currentTarget.duration / 3)
        }}
        onError={onError}
      />
      {duration !== undefined && <small>{clock(duration)}</small>}
    </>
  )
}

function Picture({ path, mtimeMs }: MediaItem) {
  const src = mediaSrc(path, mtimeMs)
  const [failedSrc, setFailedSrc] = useState<string>()
  const onError = () => setFailedSrc(src)
  switch (failedSrc === src ? undefined : viewerKind(path)) {
    case 'image':
      return <img src={src} alt="" loading="lazy" decoding="async" draggable={false} onError={onError} />
    case 'video':
      return <VideoFrame src={src} onError={onError} />
    case 'audio':
      return <Icon name="sound" size={20} />
    case 'pdf':
      return 'PDF'
    default:
      return '?'
  }
}

interface ThumbProps {
  item: MediaItem
  shown: boolean
  onSelect(): void
  onRemove(): void
}

function Thumb({ item, shown, onSelect, onRemove }: ThumbProps) {
  const element = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // Only the strip moves: a canvas around it must stay where the user has it.
    const nearest = { block: 'nearest', inline: 'nearest', container: 'nearest' } as const
    if (shown) element.current?.scrollIntoView(nearest)
  }, [shown])
  return (
    <li ref={element} className="media-thumb">
      <button
        type="button"
        aria-label={baseName(item.path)}
        aria-current={shown}
        {...tip(item.path)}
        onClick={onSelect}
        onAuxClick={({ button }) => button === MIDDLE_BUTTON && onRemove()}
      >
        <Picture {...item} />
      </button>
      <IconButton
        icon="close"
        size={10}
        label="Убрать из ленты"
        {...tip('Убрать из ленты (средняя кнопка)')}
        onClick={onRemove}
      />
    </li>
  )
}

interface StripProps {
  media: PaneMedia
  onSelect(position: number): void
  onRemove(position: number): void
}

export const Strip = ({ media: { items, index }, onSelect, onRemove }: StripProps) => (
  <ul className="media-strip" aria-label="Показанные файлы">
    {items.map((item, position) => (
      <Thumb
        key={item.path}
        item={item}
        shown={position === index}
        onSelect={() => onSelect(position)}
        onRemove={() => onRemove(position)}
      />
    ))}
  </ul>
)
