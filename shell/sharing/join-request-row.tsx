/*
 * Shows one join request with a button to approve it. The device can be given a name in the same
 * step, but only if the request has a deviceId. Name and request go to actions.approve together,
 * and the line below the form follows that action by the request's key.
 */
import { useState } from 'react'
import type { SharingJoinRequest } from '../../host/core/records/sharing-records.ts'
import { Button } from '../controls/button.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { TextField } from '../controls/text-field.tsx'
import { DEVICE_NAME_LIMIT, type ShareActions } from './share-actions.ts'
import { deviceTexts, requestTexts } from './texts.ts'

export function JoinRequestRow(props: {
  request: SharingJoinRequest
  usedCode?: boolean
  actions: ShareActions
}) {
  const { request, actions } = props
  // Starts empty and may stay so: approve skips the naming for a blank name and still approves the
  // request.
  const [name, setName] = useState('')
  // Both wordings are functions of the name. `usedCode` is set for the request that came from the
  // invite just shown to the owner.
  const sentence = props.usedCode ? requestTexts.usedCode : requestTexts.wantsToJoin
  return (
    <form
      className="flex flex-col gap-3 rounded-xl border border-line p-4"
      onSubmit={(event) => {
        event.preventDefault()
        void actions.approve(request, name)
      }}
    >
      <p role="status" className="font-medium">
        {sentence(request.name || requestTexts.newDevice)}
      </p>
      <div className="flex items-end justify-end gap-2">
        {request.deviceId && (
          <TextField
            label={deviceTexts.name}
            labelAsPlaceholder
            placeholder={requestTexts.namePlaceholder}
            className="min-w-0 flex-1"
            autoComplete="off"
            maxLength={DEVICE_NAME_LIMIT}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
        )}
        <Button type="submit" size="lg" disabled={actions.busy}>
          {requestTexts.approve}
        </Button>
      </div>
      <DoingLine text={actions.doing(request.key)} />
    </form>
  )
}
