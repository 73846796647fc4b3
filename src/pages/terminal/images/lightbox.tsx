import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Yelto } from '#bridge'
import { tip, useModalDialog } from '#pages/kit/ui'
import { showOverPage } from '../over-page.tsx'
import './lightbox.css'

/** The last part of a path of any system. */
export function baseName(path: string): string {
  const name = path
    .replace(/[\\/]+$/, '')
    .split(/[\\/]/)
    .at(-1)
  return name || path
}

interface LightboxProps {
  /** Only a name to show when there is a source. */
  path: string
  api: Yelto
  /** The picture as a data address; without it the file is read. */
  source?: string
  onClose(): void
}

async function readPicture(path: string, api: Yelto): Promise<{ url: string } | { failure: string }> {
  try {
    // 0: at its full size.
    const answer = await api.imageRead?.(path, 0)
    if (answer?.ok && answer.dataUrl) return { url: answer.dataUrl }
    return { failure: (answer && !answer.ok && answer.error) || 'Не удалось прочитать файл' }
  } catch {
    return { failure: 'Ошибка чтения' }
  }
}

function Lightbox({ path, api, source, onClose }: LightboxProps) {
  const viewer = useModalDialog(onClose)
  const [url, setUrl] = useState(source)
  const [loaded, setLoaded] = useState(false)
  const [status, setStatus] = useState('Загрузка…')

  useEffect(() => {
    if (source) return
    let closed = false
    void readPicture(path, api).then((picture) => {
      if (closed) return
      if ('url' in picture) setUrl(picture.url)
      else setStatus(picture.failure)
    })
    return () => {
      closed = true
    }
  }, [path, api, source])

  const button = (symbol: string, label: string, run: () => void) => (
    <button type="button" aria-label={label} onClick={run} {...tip(label)}>
      {symbol}
    </button>
  )
  const name = source ? path : baseName(path)
  return createPortal(
    <div ref={viewer} className="lightbox" role="dialog" aria-modal="true" aria-label={name}>
      <header className="lightbox-bar">
        <span className="lightbox-name" {...tip(path)}>
          {path}
        </span>
        {!source && (
          <>
            {button('🗂', 'Показать в папке', () => api.showItemInFolder?.(path))}
            {button('📋', 'Копировать путь', () => void api.clipboardWrite?.(path))}
          </>
        )}
        {button('✕', 'Закрыть (Esc)', onClose)}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape */}
      <div
        className="lightbox-stage"
        onMouseDown={({ target, currentTarget }) => target === currentTarget && onClose()}
      >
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
      </div>
    </div>,
    document.body,
  )
}

let closeOpenLightbox = (): void => {}

/** Shows a picture over the whole window: a file, or with `source` the picture itself. */
export function openImageLightbox(path: string, api: Yelto, source?: string): void {
  closeOpenLightbox()
  closeOpenLightbox = showOverPage((close) => <Lightbox path={path} api={api} source={source} onClose={close} />)
}
