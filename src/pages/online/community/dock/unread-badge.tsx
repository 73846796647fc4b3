import { Badge } from '#pages/kit/ui'
import { countText } from '../texts.ts'

export const UnreadBadge = ({ count }: { count: number }) =>
  count > 0 && <Badge tone="accent">{countText(count)}</Badge>
