import { useState } from 'react'
import { mediaSrc } from './media-list.ts'
import { Viewer } from './viewer.tsx'

/** The stage alone, without list, toolbar and keys. */
export function MediaPreview({ path, mtimeMs }: { path: string; mtimeMs: number }) {
  const src = mediaSrc(path, mtimeMs)
  const [failedSrc, setFailedSrc] = useState<string>()
  return (
    <div className="media-stage media-preview">
      <Viewer
        path={path}
        src={src}
        failure={failedSrc === src ? 'format' : undefined}
        onError={() => setFailedSrc(src)}
      />
    </div>
  )
}
