import { Notice } from '#pages/kit/ui'

export const Messages = ({ notice, error }: { notice?: string; error: string }) => (
  <>
    {notice && <Notice>{notice}</Notice>}
    {error && <Notice kind="fail">{error}</Notice>}
  </>
)
