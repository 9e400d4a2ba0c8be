; Taken into the Windows installer by electron-builder.

; Nothing here may reach a folder that can hold a memory card, a backup or a disc.
!macro customUnInstall
  ${ifNot} ${isUpdated}
    ; The launcher keeps its data for each user, also when it is installed for all.
    SetShellVarContext current
    ${if} ${FileExists} "$APPDATA\${APP_PACKAGE_NAME}\build-tools\*.*"
    ${andIf} ${Cmd} `MessageBox MB_YESNO|MB_ICONQUESTION|MB_DEFBUTTON2 "Delete the launcher's build tools and caches too? They take several gigabytes.$\r$\n$\r$\nYour saves, backups, discs and built games stay in $APPDATA\${APP_PACKAGE_NAME}." /SD IDNO IDYES`
      RMDir /r "$APPDATA\${APP_PACKAGE_NAME}\build-tools"
      RMDir /r "$APPDATA\${APP_PACKAGE_NAME}\compiler-cache"
    ${endIf}
    ${if} $installMode == "all"
      SetShellVarContext all
    ${endIf}
  ${endIf}
!macroend
