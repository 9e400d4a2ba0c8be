/** Closes the team builder with what stands over it; it keeps the party. Here, so that its code needn't be there. */
export function closeTeamBuilder(): void {
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[id^="team-"][open]'))
    dialog.close();
}
