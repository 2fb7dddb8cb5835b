import type { ConnectionAccount, ConnectionRequirement } from '../../host/core/records/connection-records.ts'

export function accountsForRequirement(requirement: ConnectionRequirement, accounts: ConnectionAccount[]) {
  return accounts.filter(({ provider, audience }) =>
    requirement.custom
      ? provider === requirement.accountProvider && audience === requirement.audience
      : provider === requirement.provider,
  )
}

/**
 * The account that a row would bind: the person's pick while it still exists, else the bound one, else the first.
 * Empty for none, which the person can also pick.
 */
export function selectedAccountId(
  requirement: ConnectionRequirement,
  usable: ConnectionAccount[],
  picked: string | null,
): string {
  const isOffered =
    picked === '' ? requirement.state !== 'connected' : usable.some((a) => a.connectionId === picked)
  if (picked !== null && isOffered) return picked
  return requirement.connection?.connectionId ?? usable[0]?.connectionId ?? ''
}
