import { useCallback, useEffect, useEffectEvent, useReducer, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { ListEmpty, VirtualList } from '#pages/kit/ui'
import { inWrittenOrder } from '#shared/base'
import type { FsSearchHit } from '#shared/project/files'
import { type FileListProps, FileRow, ROW_HEIGHT } from './file-row.tsx'
import { below } from './tree-rows.ts'
import { type Answer, useAsking } from './use-asking.ts'

const LIMIT = 80
const TYPING_PAUSE_MS = 150
/** The main process answers from a list of names that may be so old. */
const LIST_AGE_MS = 10_000

interface Found {
  query: string
  inContent: boolean
  rows: readonly (FsSearchHit | { path: string })[]
  /** Why there may be more. */
  remark?: string
}

const CUT = `Показаны первые ${LIMIT} совпадений`

const firstOf = (query: string, paths: readonly string[]): Found => ({
  query,
  inContent: false,
  rows: paths.slice(0, LIMIT).map((path) => ({ path })),
  remark: paths.length > LIMIT ? CUT : undefined,
})

async function search(root: string, query: string, inContent: boolean): Promise<Found | undefined> {
  if (!query.trim()) return
  if (!inContent) return firstOf(query, (await yelto.fsFindFiles(root, query, LIMIT + 1)) ?? [])
  const { hits = [], truncated, error } = (await yelto.fsSearch(root, query, { limit: LIMIT })) ?? {}
  if (error) throw new Error(error)
  return { query, inContent, rows: hits, remark: truncated ? remarkOn(hits.length) : undefined }
}

/** Of a long project without git only a part is looked at. */
const remarkOn = (hits: number) => (hits < LIMIT ? 'Просмотрена только часть файлов.' : CUT)

/** Who chose the file by a key, which is a click without a pointer, goes on in its text. */
const placeAfter = (clicks: number) => (clicks === 0 ? 'last' : undefined)

interface SearchResultsProps extends FileListProps {
  query: string
  inContent: boolean
  /** The user wants the first hit, as soon as it is there. */
  entered: boolean
  onEntered(): void
}

export function SearchResults(props: SearchResultsProps) {
  const { root, selected, revision, onOpen, query, inContent, entered } = props
  const [{ value, error }, setAnswer] = useState<Answer<Found | undefined>>({})
  const ask = useCallback(() => search(root, query, inContent), [root, query, inContent])
  const [late, askLate] = useReducer((count: number) => count + 1, 0)
  useAsking(ask, revision + late, setAnswer, TYPING_PAUSE_MS)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has just changed may be too new for the list
  useEffect(() => {
    if (inContent) return
    const timer = setTimeout(askLate, LIST_AGE_MS)
    return () => clearTimeout(timer)
  }, [revision, inContent])
  const openFirst = useEffectEvent((found: Found) => {
    const [first] = found.rows
    if (first) onOpen(first.path, 'line' in first ? first.line : 'last')
    props.onEntered()
  })
  // What an earlier question found stays until the next answer; that it found nothing tells nothing of this one.
  const found = value?.query === query && value.inContent === inContent ? value : undefined
  useEffect(() => {
    if (entered && found) openFirst(found)
  }, [entered, found])
  return (
    <>
      {!value?.rows.length && !error && query.trim() && <ListEmpty>{found ? 'Ничего не найдено.' : 'Ищу…'}</ListEmpty>}
      <VirtualList
        className="files-list"
        items={value?.rows ?? []}
        keyOf={(row) => ('line' in row ? `${row.path}:${row.line}` : row.path)}
        rowHeight={ROW_HEIGHT}
      >
        {(row) =>
          'line' in row ? (
            <FileRow tooltip={row.text} onClick={() => onOpen(row.path, row.line)}>
              <span className="files-name">
                {inWrittenOrder(baseName(row.path))}:{row.line} <span>— {inWrittenOrder(row.text)}</span>
              </span>
            </FileRow>
          ) : (
            <FileRow
              tooltip={row.path}
              aria-current={row.path === selected}
              onClick={({ detail }) => onOpen(row.path, placeAfter(detail))}
            >
              <Icon name="file" size={13} />
              <span className="files-name files-path">
                <bdi>{inWrittenOrder(below(root, row.path))}</bdi>
              </span>
            </FileRow>
          )
        }
      </VirtualList>
      {value?.remark && <p className="files-remark">{value.remark}</p>}
      {error && (
        <p className="files-error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}
