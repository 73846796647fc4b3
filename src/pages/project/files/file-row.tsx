import type { ComponentProps } from 'react'
import { tip } from '#pages/kit/ui'
import type { ShownFile } from '#pages/model/files'
import { inWrittenOrder } from '#shared/base'

export const ROW_HEIGHT = 24

/** What the tree and the search results share. */
export interface FileListProps {
  root: string
  /** The path that the pane shows. */
  selected: string | undefined
  /** Raised whenever the folder may have changed. */
  revision: number
  onOpen(path: string, line?: ShownFile['line']): void
}

export const FileRow = ({ tooltip, ...rest }: { tooltip: string } & ComponentProps<'button'>) => (
  <button type="button" className="files-row" {...tip(inWrittenOrder(tooltip))} {...rest} />
)
