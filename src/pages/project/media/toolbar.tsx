import type { RefObject } from 'react'
import { baseName } from '#pages/kit/format'
import { openFileOutside } from '#pages/kit/links'
import { inFileManagerLabel } from '#pages/kit/system'
import { Button, IconButton, tip, useMoment } from '#pages/kit/ui'
import type { PaneMedia } from '#shared/window/state'
import type { ImageStageHandle } from './image/image-stage.tsx'
import { type ListHandle, ZOOM_IN, ZOOM_OUT } from './keys.ts'

const COPIED_MS = 1200

/** What the stage has learnt about the shown file. */
export interface Facts {
  width?: number
  height?: number
  scale?: number
  fitted?: boolean
}

interface ToolbarProps {
  media: PaneMedia
  list: ListHandle
  facts: Facts
  /** While an image is on the stage. */
  image?: RefObject<ImageStageHandle | null>
}

function ImageTools({ image, fitted }: { image: RefObject<ImageStageHandle | null>; fitted?: boolean }) {
  const quiet = { kind: 'quiet', size: 'small' } as const
  return (
    <>
      <Button
        {...quiet}
        aria-label="Уменьшить"
        {...tip('Уменьшить (−, колесо)')}
        onClick={() => image.current?.zoomBy(ZOOM_OUT)}
      >
        −
      </Button>
      <Button
        {...quiet}
        aria-label="Увеличить"
        {...tip('Увеличить (+, колесо)')}
        onClick={() => image.current?.zoomBy(ZOOM_IN)}
      >
        +
      </Button>
      <Button {...quiet} aria-pressed={fitted === true} {...tip('Вписать (0)')} onClick={() => image.current?.fit()}>
        вписать
      </Button>
      <Button
        {...quiet}
        className="media-wide"
        {...tip('Пиксель в пиксель (1)')}
        onClick={() => image.current?.actual()}
      >
        1:1
      </Button>
      <IconButton
        icon="refresh"
        className="media-wide"
        label="Повернуть"
        {...tip('Повернуть (R)')}
        onClick={() => image.current?.rotate()}
      />
      <span className="media-separator media-wide" />
    </>
  )
}

function FileTools({ path, onRemove }: { path: string; onRemove(): void }) {
  const [copiedPath, showCopied] = useMoment<string>(COPIED_MS)
  const copied = copiedPath === path
  const copy = () =>
    yelto.clipboardWrite(path).then(
      () => showCopied(path),
      // The button stays as it was: nothing was copied.
      () => {},
    )
  return (
    <>
      <IconButton
        icon={copied ? 'check' : 'copy'}
        className="media-wide"
        label="Копировать путь"
        pressed={copied || undefined}
        {...(copied && tip('Скопировано'))}
        onClick={copy}
      />
      <IconButton
        icon="folder"
        className="media-wide"
        label={`Показать ${inFileManagerLabel()}`}
        onClick={() => yelto.showItemInFolder(path)}
      />
      <IconButton icon="popout" label="Открыть в системной программе" onClick={() => openFileOutside(path)} />
      <IconButton icon="close" label="Убрать из ленты" {...tip('Убрать из ленты (Delete)')} onClick={onRemove} />
    </>
  )
}

const ALONE = 'Других файлов в списке нет'

export function Toolbar({ media: { items, index }, list, facts, image }: ToolbarProps) {
  const path = items[index]?.path
  const alone = items.length < 2
  if (!path) return null
  return (
    <div className="media-toolbar">
      <IconButton
        icon="arrow-left"
        label="Предыдущий"
        disabled={alone && ALONE}
        {...tip('Предыдущий (←, PageUp)')}
        onClick={() => list.step(-1)}
      />
      <IconButton
        icon="arrow-right"
        label="Следующий"
        disabled={alone && ALONE}
        {...tip('Следующий (→, PageDown)')}
        onClick={() => list.step(1)}
      />
      <span className="media-name" {...tip(path)}>
        {baseName(path)}
      </span>
      <span className="media-facts media-wide">
        {!alone && <span>{`${index + 1} из ${items.length}`}</span>}
        {!!facts.width && <span>{`${facts.width}×${facts.height}`}</span>}
        {!!facts.scale && <span>{Math.round(facts.scale * 100)}%</span>}
      </span>
      {image && <ImageTools image={image} fitted={facts.fitted} />}
      <FileTools path={path} onRemove={list.remove} />
    </div>
  )
}
