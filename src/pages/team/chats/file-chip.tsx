import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { IconButton, tip } from '#pages/kit/ui'
import './file-chip.css'

interface FileChipProps {
  path: string
  name?: string
  image?: boolean
  onRemove?(): void
}

export const FileChip = ({ path, name, image, onRemove }: FileChipProps) => (
  <span className="chat-file">
    <Icon name={image ? 'image' : 'file'} size={13} />
    <span {...tip(path)}>{name || baseName(path)}</span>
    {onRemove && <IconButton icon="close" size={11} label="Убрать вложение" onClick={onRemove} />}
  </span>
)
