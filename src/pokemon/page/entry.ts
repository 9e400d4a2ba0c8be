import "./sheet/sheet.css";
