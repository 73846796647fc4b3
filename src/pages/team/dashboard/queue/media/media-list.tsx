import { type SyntheticEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { openFileOutside } from '#pages/kit/links'
import { Button, tip } from '#pages/kit/ui'
import { openLink } from '#pages/model/browser'
import { mediaAddress } from '../service/api.ts'
import type { MediaItem, PaneRow } from '../service/records.ts'
import { useQueue } from '../state.ts'
import { WebFrame } from './web-frame.tsx'
import './media.css'

/** A picture this much wider than high takes the whole width. */
const WIDE = 1.1

export function shortName({ kind, ref }: Pick<MediaItem, 'kind' | 'ref'>): string {
  if (kind === 'url') return ref.replace(/^https?:\/\//, '').replace(/\/$/, '')
  return ref.slice(Math.max(ref.lastIndexOf('/'), ref.lastIndexOf('\\')) + 1) || ref
}

const open = ({ kind, ref }: MediaItem) => void (kind === 'url' ? openLink(ref) : openFileOutside(ref))

function Player({ item, onSize }: { item: MediaItem; onSize(width: number, height: number): void }) {
  const { id, kind, label } = item
  const source = useQueue(({ token }) => mediaAddress(token, id))
  if (kind === 'image') {
    const onLoad = ({ currentTarget: { naturalWidth, naturalHeight } }: SyntheticEvent<HTMLImageElement>) =>
      onSize(naturalWidth, naturalHeight)
    return (
      <button type="button" onClick={() => open(item)}>
        <img src={source} alt={label} loading="lazy" draggable={false} onLoad={onLoad} />
      </button>
    )
  }
  // biome-ignore-start lint/a11y/useMediaCaption: an agent's recording has none
  return kind === 'audio' ? (
    <audio src={source} controls preload="metadata" aria-label={label} />
  ) : (
    <video
      src={source}
      controls
      playsInline
      preload="metadata"
      aria-label={label}
      onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) => onSize(videoWidth, videoHeight)}
    />
  )
  // biome-ignore-end lint/a11y/useMediaCaption: an agent's recording has none
}

function Figure({ item }: { item: MediaItem }) {
  const [wide, setWide] = useState(item.kind === 'audio')
  return (
    <figure data-wide={wide || undefined}>
      <Player item={item} onSize={(width, height) => setWide(width > WIDE * height)} />
      <figcaption>
        <span className="ui-label" {...tip(item.ref)}>
          {item.label}
        </span>
        <Button kind="link" onClick={() => open(item)} {...tip(`Открыть ${shortName(item)}`)}>
          открыть
        </Button>
      </figcaption>
    </figure>
  )
}

const FileLink = ({ item }: { item: MediaItem }) => (
  <button type="button" className="queue-file" onClick={() => open(item)} {...tip(item.ref)}>
    <Icon name="popout" size={14} />
    <b className="ui-label">{item.label}</b>
    <small className="ui-label">{shortName(item)}</small>
  </button>
)

/** What an agent shows of its work: pages, pictures, films, sounds, files. */
export function MediaList({ row, inline }: { row: PaneRow; inline?: boolean }) {
  const pages = row.media.filter(({ kind }) => kind === 'url')
  const others = row.media.filter(({ kind }) => kind !== 'url')
  if (row.media.length === 0) return null
  return (
    <div className="queue-media" data-inline={inline}>
      {pages.length > 0 && <WebFrame row={row} pages={pages} />}
      {others.map((item) =>
        ['image', 'video', 'audio'].includes(item.kind) ? (
          <Figure key={item.id} item={item} />
        ) : (
          <FileLink key={item.id} item={item} />
        ),
      )}
    </div>
  )
}
