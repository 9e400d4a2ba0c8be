; Taken into the Windows installer by electron-builder.

!macro customInit
  ; Only Windows 10 and newer have this value. On older ones the launcher's program can't start.
  ReadRegDWORD $0 HKLM "SOFTWARE\Microsoft\Windows NT\CurrentVersion" "CurrentMajorVersionNumber"
  ${if} $0 < 10
    MessageBox MB_OK|MB_ICONEXCLAMATION "Quarn Launcher needs Windows 10 or newer." /SD IDOK
    Quit
  ${endIf}
!macroend

; Nothing here may reach a folder that can hold a memory card, a backup or a disc.
!macro customUnInstall
  ${ifNot} ${isUpdated}
    ; The launcher keeps its data for each user, also when it is installed for all.
    SetShellVarContext current
    ${if} ${FileExists} "$APPDATA\${APP_PACKAGE_NAME}\build-tools\*.*"
    ${andIf} ${Cmd} `MessageBox MB_YESNO|MB_ICONQUESTION|MB_DEFBUTTON2 "Delete the launcher's build tools and caches too? They take several gigabytes.$\r$\n$\r$\nYour saves stay in $APPDATA\teko-port, their backups in $PROFILE\Teko Launcher Backups, and your settings and built games in $APPDATA\${APP_PACKAGE_NAME}." /SD IDNO IDYES`
      RMDir /r "$APPDATA\${APP_PACKAGE_NAME}\build-tools"
      RMDir /r "$APPDATA\${APP_PACKAGE_NAME}\compiler-cache"
    ${endIf}
    ; The installer keeps a copy of itself here, from which updates take what hasn't changed.
    RMDir /r "$LOCALAPPDATA\${APP_PACKAGE_NAME}-updater"
    ${if} $installMode == "all"
      SetShellVarContext all
    ${endIf}
  ${endIf}
!macroend
