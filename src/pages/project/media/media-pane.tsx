import { type KeyboardEvent, type MouseEvent, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { viewerKind } from '#pages/kit/links'
import { EmptyState } from '#pages/kit/ui'
import { watchOutside } from '#pages/model/files'
import { useWorkspaceVisible } from '#pages/model/panes'
import type { PaneBodyProps } from '#pages/model/parts'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import type { MediaItem, PaneMedia } from '#shared/window/state'
import { findMoved, withMoved } from './after-copies.ts'
import type { ImageStageHandle } from './image/image-stage.tsx'
import { type ListHandle, takeKey } from './keys.ts'
import { mediaSrc, mergeMedia, readMedia, removeMedia, selectMedia } from './media-list.ts'
import { used } from './player/positions.ts'
import type { MediaPlayerHandle } from './player/use-playback.ts'
import { Strip } from './strip.tsx'
import { type Facts, Toolbar } from './toolbar.tsx'
import { useFileDrop } from './use-file-drop.ts'
import { useKeyboard } from './use-keyboard.ts'
import { type Failure, Viewer } from './viewer.tsx'

const hasOwnKeys = (target: EventTarget): boolean =>
  target instanceof Element && target.closest('input, select, textarea') !== null

/** Answers whether the shown file has got another place, and the list with it. */
async function followMoved(workspaceId: string, paneId: string, { items, index }: PaneMedia): Promise<boolean> {
  const moved = await findMoved(items).catch(() => undefined)
  if (!moved?.has(items[index]?.path ?? '')) return false
  const { workspaces, setPaneMedia } = useStore.getState()
  // The user may have changed the list meanwhile.
  const { media } = findPane(workspaces, paneId)?.pane ?? {}
  if (media) setPaneMedia(workspaceId, paneId, withMoved(readMedia(media), moved))
  return true
}

async function whyFailed(path: string): Promise<Failure> {
  // Without an answer the user is at least offered the system's program.
  const info = await yelto.pathInfo(path).catch(() => undefined)
  return info?.exists === false ? 'missing' : 'format'
}

/** What is known about the file at an address; forgotten as soon as another is shown. */
function useKnown(src: string) {
  const [known, setKnown] = useState<{ src: string; facts?: Facts; failure?: Failure }>({ src })
  if (known.src !== src) setKnown({ src })
  const learn = useCallback(
    (more: { facts?: Facts; failure?: Failure }) => setKnown((now) => (now.src === src ? { src, ...more } : now)),
    [src],
  )
  const onFacts = useCallback((facts: Facts | undefined) => learn({ facts }), [learn])
  return { ...known, onFacts, onFailure: (failure: Failure) => learn({ failure }) }
}

/** An agent makes a picture or a PDF anew, often in `out` or in its copy beside the project: the pane follows. */
function useNewest(item: MediaItem | undefined, changed: (item: MediaItem) => void) {
  // A film would begin again.
  const path = item && /^(?:image|pdf)$/.test(viewerKind(item.path) ?? '') ? item.path : undefined
  const isSeen = useWorkspaceVisible()
  // After the answer: the user may have turned to another one meanwhile.
  const take = useEffectEvent((newest: MediaItem) => {
    // A dropped file tells whole milliseconds.
    const isNew = Math.floor(newest.mtimeMs ?? 0) !== Math.floor(item?.mtimeMs ?? 0)
    if (newest.mtimeMs && item?.path === newest.path && isNew) changed(newest)
  })
  useEffect(() => {
    if (!path || !isSeen) return
    const look = async () => {
      const info = await yelto.pathInfo(path).catch(() => undefined)
      take({ path, mtimeMs: info?.mtimeMs })
    }
    void look()
    return watchOutside(look)
  }, [path, isSeen])
}

export function MediaPane({ pane, workspaceId, active, onFocus }: PaneBodyProps) {
  const root = useRef<HTMLDivElement>(null)
  const image = useRef<ImageStageHandle>(null)
  const player = useRef<MediaPlayerHandle>(null)
  const media = readMedia(pane.media)
  const item = media.items[media.index]
  const src = item ? mediaSrc(item.path, item.mtimeMs) : ''
  const { facts = {}, failure, onFacts, onFailure } = useKnown(src)

  const store = (next: PaneMedia) => useStore.getState().setPaneMedia(workspaceId, pane.id, next)
  useNewest(item, (newest) => store(mergeMedia(media, [newest])))
  const noteUse = ({ items, index }: PaneMedia) => items[index] && used.set(items[index].path, Date.now())
  function select(position: number) {
    if (!item) return
    const next = selectMedia(media, position)
    noteUse(next)
    store(next)
  }
  const remove = (position: number) => item && store(removeMedia(media, position))
  const list: ListHandle = {
    step: (by) => select(media.index + by),
    first: () => select(0),
    last: () => select(-1),
    remove: () => remove(media.index),
  }
  const drop = useFileDrop((items) => store(mergeMedia(media, items)))

  useKeyboard(root, active, src)

  /** No button keeps the focus, so that the keys go on working after any click. */
  function onMouseDown(event: MouseEvent) {
    if (hasOwnKeys(event.target)) return
    event.preventDefault()
    root.current?.focus({ preventScroll: true })
  }

  function onKeyDown(event: KeyboardEvent) {
    if (hasOwnKeys(event.target) || !takeKey(event, { list, player: player.current, image: image.current })) return
    event.preventDefault()
    event.stopPropagation()
  }

  const showsImage = item && !failure && viewerKind(item.path) === 'image'
  return (
    <div
      ref={root}
      className="media-pane"
      role="application"
      aria-label="Медиа"
      tabIndex={-1}
      onPointerDownCapture={() => {
        noteUse(media)
        onFocus()
      }}
      onMouseDown={onMouseDown}
      onKeyDown={onKeyDown}
      {...drop.events}
    >
      <Toolbar media={media} list={list} facts={facts} image={showsImage ? image : undefined} />
      <div className="media-stage">
        {item ? (
          <Viewer
            path={item.path}
            src={src}
            failure={failure}
            image={image}
            player={player}
            onInfo={onFacts}
            onFacts={onFacts}
            onError={async () => {
              const why = await whyFailed(item.path)
              if (why === 'missing' && (await followMoved(workspaceId, pane.id, media))) return
              onFailure(why)
            }}
          />
        ) : (
          <EmptyState icon="image" title="Здесь появятся картинки и видео от агентов">
            Claude или Codex назвал файл в ответе — он откроется сам. Можно перетащить файлы сюда или кликнуть по пути в
            терминале.
          </EmptyState>
        )}
        {drop.over && <div className="media-drop">Отпустите — файлы добавятся в ленту</div>}
      </div>
      {media.items.length > 1 && <Strip media={media} onSelect={select} onRemove={remove} />}
    </div>
  )
}
