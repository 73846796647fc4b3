import type { Account } from '#shared/programs/limits'

interface AccountCardProps {
  name: string
  email?: string
}

export const nameOf = ({ displayName, email }: Account): string => displayName?.trim() || email || 'Пользователь'

export const AccountCard = ({ name, email }: AccountCardProps) => (
  <div className="ui-card">
    <strong>{name}</strong>
    {email && <span>{email}</span>}
  </div>
)
