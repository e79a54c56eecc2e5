/**
 * What a build that is handed out has to know of the services around it. An empty value leaves that service out. The
 * page's policy must name the host of `analyticsAddress` under script-src and connect-src.
 */
export const buildConfig = {
  /** Where reports of crashes go. */
  crashReportDestination: '',
  analyticsKey: '',
  analyticsAddress: '',
  website: 'https://corvelane.example',
};
