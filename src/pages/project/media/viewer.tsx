import type { ReactNode, Ref } from 'react'
import { baseName } from '#pages/kit/format'
import { openFileOutside, viewerKind } from '#pages/kit/links'
import { Button, FailedState } from '#pages/kit/ui'
import { type ImageInfo, ImageStage, type ImageStageHandle } from './image/image-stage.tsx'
import { PdfFrame } from './pdf-frame.tsx'
import { MediaPlayer } from './player/media-player.tsx'
import type { MediaFacts, MediaPlayerHandle } from './player/use-playback.ts'
import './media.css'

export type Failure = 'missing' | 'format'

interface ViewerProps {
  path: string
  src: string
  failure?: Failure
  onError(): void
  image?: Ref<ImageStageHandle>
  player?: Ref<MediaPlayerHandle>
  onInfo?(info: ImageInfo | undefined): void
  onFacts?(facts: MediaFacts): void
}

function Failed({ path, failure }: { path: string; failure: Failure }) {
  if (failure === 'missing') return <FailedState title="Файла больше нет на диске">{path}</FailedState>
  const open = <Button onClick={() => openFileOutside(path)}>Открыть в системной программе</Button>
  return (
    <FailedState title="Этот файл здесь не открывается" actions={open}>
      {path}
    </FailedState>
  )
}

/** One file on the stage, in a fresh view for every address. */
export function Viewer({ path, src, failure, onError, image, player, onInfo, onFacts }: ViewerProps): ReactNode {
  const kind = viewerKind(path)
  if (failure || !kind) return <Failed path={path} failure={failure ?? 'format'} />
  if (kind === 'pdf') return <PdfFrame key={src} src={src} path={path} onError={onError} />
  if (kind === 'image') {
    return <ImageStage key={src} ref={image} src={src} alt={baseName(path)} onInfo={onInfo} onError={onError} />
  }
  const audio = kind === 'audio'
  return <MediaPlayer key={src} ref={player} src={src} path={path} audio={audio} onFacts={onFacts} onError={onError} />
}
