import { useEffect, useState } from 'react'
import type { CommunityAttachment } from '#shared/online/community'

interface Picture {
  src: string
  /** Known once the picture was drawn: a row that comes into view again has its height at once. */
  width?: number
  height?: number
}

/** In characters of their addresses: what a reader sees while going back and forth. One picture may have 14 million. */
const MOST_KEPT = 60_000_000
const kept = new Map<string, Picture>()

function keep(id: string, picture: Picture) {
  kept.set(id, picture)
  let size = 0
  for (const [known, { src }] of [...kept].reverse()) {
    size += src.length
    if (size > MOST_KEPT) kept.delete(known)
  }
}

const addressOf = (bytes: Uint8Array<ArrayBuffer>, type: string) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(new Blob([bytes], { type }))
  })

/** A row may be drawn anew while its picture is on the way. */
const coming = new Map<string, Promise<Picture | undefined>>()

function load(file: CommunityAttachment): Promise<Picture | undefined> {
  const picture = coming.get(file.id) ?? fetchPicture(file).finally(() => coming.delete(file.id))
  coming.set(file.id, picture)
  return picture
}

async function fetchPicture({ id, mime }: CommunityAttachment): Promise<Picture | undefined> {
  if (kept.has(id)) return kept.get(id)
  const bytes = await yelto.rtPicture(id)
  if (!bytes) return undefined
  const picture: Picture = { src: await addressOf(new Uint8Array(bytes), mime) }
  keep(id, picture)
  return picture
}

/** Undefined until it has come. */
export function usePicture(file: CommunityAttachment): Picture | undefined {
  const [picture, setPicture] = useState(() => kept.get(file.id))
  useEffect(() => {
    // What does not come stays a file with a link.
    load(file).then(setPicture, () => {})
  }, [file])
  return picture
}
