export { FormatBACnetDate as DateText, FormatBACnetTime as TimeText } from '../../../Common/BACnetDateFormat';
