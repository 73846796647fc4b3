import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { baseName } from '#pages/kit/format'
import { Backdrop, IconButton, showOverPage, tellWhy, tip, useModalDialog } from '#pages/kit/ui'
import './lightbox.css'

interface LightboxProps {
  /** Only a name to show when there is a source. */
  path: string
  /** The picture as a data address; without it the file is read. */
  source?: string
  onClose(): void
}

async function readPicture(path: string): Promise<{ url: string } | { failure: string }> {
  try {
    // 0: at its full size.
    const answer = await yelto.imageRead(path, 0)
    if (answer?.ok && answer.dataUrl) return { url: answer.dataUrl }
    return { failure: (answer && !answer.ok && answer.error) || 'Не удалось прочитать файл' }
  } catch {
    return { failure: 'Ошибка чтения' }
  }
}

function Lightbox({ path, source, onClose }: LightboxProps) {
  const viewer = useModalDialog(onClose)
  const [url, setUrl] = useState(source)
  const [loaded, setLoaded] = useState(false)
  const [status, setStatus] = useState('Загрузка…')

  useEffect(() => {
    if (source) return
    let closed = false
    void readPicture(path).then((picture) => {
      if (closed) return
      if ('url' in picture) setUrl(picture.url)
      else setStatus(picture.failure)
    })
    return () => {
      closed = true
    }
  }, [path, source])

  const name = source ? path : baseName(path)
  return createPortal(
    <div ref={viewer} className="lightbox" role="dialog" aria-modal="true" aria-label={name}>
      <header className="lightbox-bar">
        <span className="lightbox-name" {...tip(path)}>
          {path}
        </span>
        {!source && (
          <>
            <IconButton icon="folder" label="Показать в папке" onClick={() => yelto.showItemInFolder(path)} />
            <IconButton
              icon="copy"
              label="Копировать путь"
              onClick={() => void yelto.clipboardWrite(path).catch(tellWhy('Скопировать не удалось'))}
            />
          </>
        )}
        <IconButton icon="close" label="Закрыть (Esc)" onClick={onClose} />
      </header>
      <Backdrop className="lightbox-stage" onPress={onClose}>
        {url && (
          <img
            src={url}
            alt={name}
            hidden={!loaded}
            onLoad={() => setLoaded(true)}
            onError={() => setStatus('Не удалось отобразить изображение')}
          />
        )}
        {!loaded && <p role="status">{status}</p>}
      </Backdrop>
    </div>,
    document.body,
  )
}

let closeOpenLightbox = (): void => {}

/** Shows a picture over the whole window: a file, or with `source` the picture itself. */
export function openImageLightbox(path: string, source?: string): void {
  closeOpenLightbox()
  closeOpenLightbox = showOverPage((close) => <Lightbox path={path} source={source} onClose={close} />)
}
