import { useEffect, useState } from 'react'
import { fmtSize } from '#shared/base'
import type { CommunityAttachment } from '#shared/online/community'
import { OutsideLink } from './outside-link.tsx'
import { usePicture } from './pictures.ts'

/** A message that is scrolled into view again starts with what was known last. */
let knownBase = ''

/** Where attachments are fetched from; empty until it is known. */
function useFileBase(): string {
  const [base, setBase] = useState(knownBase)
  useEffect(() => {
    yelto.rtHttp().then(
      (address) => {
        knownBase = /^https?:\/\//.test(address) ? address : ''
        setBase(knownBase)
      },
      // The files stay named, without a link.
      () => {},
    )
  }, [])
  return base
}

function FileRow({ name, size }: CommunityAttachment) {
  return <span className="message-file">{`📎 ${name} · ${fmtSize(size)}`}</span>
}

function Picture({ file }: { file: CommunityAttachment }) {
  const picture = usePicture(file)
  if (!picture) return <FileRow {...file} />
  return (
    <img
      className="message-picture"
      alt={file.name}
      draggable={false}
      {...picture}
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
        Object.assign(picture, { width, height })
      }
    />
  )
}

export function Attachments({ files }: { files: readonly CommunityAttachment[] }) {
  const base = useFileBase()
  return files.map((file) => (
    <div key={file.id}>
      <OutsideLink href={base ? `${base}/v1/files/${encodeURIComponent(file.id)}` : undefined}>
        {file.mime.startsWith('image/') ? <Picture file={file} /> : <FileRow {...file} />}
      </OutsideLink>
    </div>
  ))
}
