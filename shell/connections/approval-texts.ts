/**
 * Holds the approval card's wording, with a sentence split around the service name for each state.
 * Origins are shortened to their host name, without scheme or port; one that cannot be parsed is
 * shown as it is.
 */
const hostOf = (origin: string) => URL.parse(origin)?.hostname || origin

export const approvalTexts = {
  label: (service: string) => `${service} connection request`,
  /** What stands before and after the service's name in each state. */
  aroundService: {
    pending: ['The assistant wants to use your ', ' connection in this chat.'],
    allowed: ['', ' is allowed in this chat.'],
    revoked: ['', ' is no longer allowed in this chat.'],
    denied: ['', ' was not allowed in this chat.'],
    unanswered: ['The question about your ', ' connection was not answered.'],
  },
  destination: (origins: string[]) =>
    `Requests go to ${origins.map(hostOf).join(', ')}. Quorlin adds your key or sign-in; the assistant never sees it.`,
  allow: 'Allow for this chat',
  deny: 'Deny',
  revoke: 'Revoke',
}
