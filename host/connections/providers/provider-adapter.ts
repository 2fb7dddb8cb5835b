export interface ProviderCall {
  operation: string
  /** As the app sent it; the adapter checks it. */
  input: unknown
  token: { accessToken: string; tokenType: string }
  signal?: AbortSignal
  context: { localWorkspaceId: string; workspaceId: string; slot: string }
}

/** Runs the operations of one built-in provider. */
export interface ProviderAdapter {
  /** Returns plain JSON. Fails with `REAUTH_REQUIRED` when the provider refuses the token. */
  invoke(call: ProviderCall): Promise<unknown>
}
